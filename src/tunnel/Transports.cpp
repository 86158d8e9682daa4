#include "tunnel/Transports.h"

TransportHandlers AllTransports() { return {}; }
