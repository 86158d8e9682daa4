#pragma once

#include <utility>
#include <vector>

#include "access/Params.h"

class TPgSQLConnection;

// While this object lives, parameters that were given blobs have what the server is sent for them: the content, or the OID of a
// large object, whose changes have then been stored.
class BlobParams {
public:
    BlobParams(const TParamDescs& params, TPgSQLConnection& connection);
    BlobParams(const BlobParams&) = delete;
    ~BlobParams();

private:
    std::vector<std::pair<TParamDesc*, std::vector<Variant>>> given_;
};
