/*
 * Keeps the help texts of the module and its functions as raw strings that are fixed at compile
 * time. Line breaks and leading blanks inside a literal belong to the text, which is why its lines
 * start at the left margin. The texts of the functions share a layout: a sentence on the purpose,
 * then SYNTAX, then the arguments, then RETURN VALUE. They are mere words, so a default or an
 * argument that changes in the code has to be changed here by hand.
 */
#pragma once

#include "python/TypeDefinition.h"

// What help() says of the module and its functions.
namespace ModuleDocs {

// The example passes (0,), a tuple of one, for the single marker :least. The last paragraph names
// other help topics, so renaming connect or connection_pool means changing it, too.
constexpr HelpText Module = R"(A driver for PostgreSQL that follows the Python Database API 2.0.

    import postgresql

    connection = postgresql.connect(Server="localhost", Database="shop", User="me", Password="secret")
    cursor = connection.cursor()
    for name, price in cursor.execute("SELECT name, price FROM products WHERE stock > :least", (0,)):
        print(name, price)

`help(postgresql.connect)` lists the connection parameters, encryption and SSH among them.
`help(connection)` tells about transactions, `help(cursor)` about statements and values, and
`help(postgresql.connection_pool)` about pools.)";

// The literal has the delimiter "text" because POINT(1 2) is followed by a quotation mark: in a
// plain raw string, that bracket and quotation mark would end the literal in the middle of the
// sentence.
constexpr HelpText Connect = R"text(Opens a connection to a PostgreSQL server.

SYNTAX

connect(Server="localhost", Database="shop", User="me", Password="secret")
connect("Server=localhost;Database=shop;User=me;Password=secret")

The text and keyword arguments can be used together. Upper and lower case are the same, names
with blanks can be written without them, and `None` means that a parameter is not given. In
the text, a value with a semicolon or an equal sign stands in double quotes.

LOGIN

Server - the host name or IP address. Sockets of the file system are not supported.
Port - the default is 5432.
Database, User, Password - the login: SCRAM, MD5, plain or trust, as the server asks.

SESSION

Schema - the search path, such as "shop, public". By default the server decides.
Autocommit - `False` starts with transactions. The default is `True`: each statement is
    committed at once.
Connect Timeout - seconds. The default is 15.
Character Set - the client encoding. The default is "UTF8".
TimeKind - "tkUTC" gives each `timestamptz` in UTC. The default, "tkLocal", gives it with
    the offset that this machine had when the program began.
Uuid With Braces - `False` gives plain UUIDs. The default is `True`.
EnablePgGIS - `True` gives PostGIS values as text such as "POINT(1 2)".
PoolId, DisablePooling - the number of the connection pool, and `True` to use none.

ENCRYPTION

SSL Mode - "smDisable", which is the default; "smPrefer" or "smAllow" when the server may
    choose; "smRequire"; "smVerifyCA"; or "smVerifyFull", which checks the host name, too.
SSL CA Cert - the file of the authorities to trust, instead of those of this machine. The
    revocation lists that their certificates name are fetched by HTTP.
SSLTrustServerCertificate - `True` takes any certificate, but not with the verifying modes.
SSL Cert, SSL Key, SSL Key Password - for servers that ask for a certificate.

THE WAY TO THE SERVER

IP Version - "ivIPv4", which is the default, "ivIPv6" or "ivIPBoth".
Use SSH - `True` goes through an SSH server: SSH Host Name, SSH Port, SSH User Name, and SSH
    Password or SSH Client Key with SSH Client Key Password. SSH Server Key is the file with
    its public key; else it is learned at first, and kept for you or in SSH Storage Path.
Proxy Host Name, Proxy Port, Proxy User Name, Proxy Password - an HTTP proxy.
Use Http - `True` goes through a script on a web server: Http Url, Http User Name, and Http
    Password.

RETURN VALUE

A `connection` object.)text";

constexpr HelpText Date = R"(Creates a date.

SYNTAX

Date(year, month, day)

ARGUMENTS

year, month, day
    The parts of the date, each an `int`.

RETURN VALUE

A `datetime.date` object.)";

// Python's own datetime.time takes whole seconds and microseconds apart. Here the fraction is part
// of second: 30.25 means 30 seconds and 250000 microseconds.
constexpr HelpText Time = R"(Creates a time of day.

SYNTAX

Time(hour, minute, second[, tzinfo])

ARGUMENTS

hour, minute
    The parts of the time, each an `int`.
second
    The seconds with their fraction, a `float`.
tzinfo
    The time zone, a `datetime.tzinfo` object or `None`.

RETURN VALUE

A `datetime.time` object.)";

// The nested brackets allow three, six or seven arguments: the parts of the time come together,
// and tzinfo only after them.
constexpr HelpText Timestamp = R"(Creates a time stamp.

SYNTAX

Timestamp(year, month, day[, hour, minute, second[, tzinfo]])

ARGUMENTS

year, month, day, hour, minute
    The parts of the time stamp, each an `int`.
second
    The seconds with their fraction, a `float`.
tzinfo
    The time zone, a `datetime.tzinfo` object or `None`.

RETURN VALUE

A `datetime.datetime` object.

REMARKS

A time stamp without a time of day is midnight.)";

// The ticks count in UTC but the result is local, so the day can differ: 0 is 1969-12-31 on a
// machine five hours behind UTC.
constexpr HelpText DateFromTicks = R"(Creates the local date of a moment.

SYNTAX

DateFromTicks(ticks)

ARGUMENTS

ticks
    Seconds since 1970-01-01 00:00 UTC, as `time.time()` returns them.

RETURN VALUE

A `datetime.date` object.)";

// The same shift applies to the hour: 3600 is 01:00 in UTC and 02:00 where the clock is one hour
// ahead.
constexpr HelpText TimeFromTicks = R"(Creates the local time of day of a moment.

SYNTAX

TimeFromTicks(ticks)

ARGUMENTS

ticks
    Seconds since 1970-01-01 00:00 UTC, as `time.time()` returns them.

RETURN VALUE

A `datetime.time` object.)";

// With a clock two hours ahead of UTC, 86400 gives 1970-01-02 02:00.
constexpr HelpText TimestampFromTicks = R"(Creates the local date and time of a moment.

SYNTAX

TimestampFromTicks(ticks)

ARGUMENTS

ticks
    Seconds since 1970-01-01 00:00 UTC, as `time.time()` returns them.

RETURN VALUE

A `datetime.datetime` object.)";

// The wrapper decides how a value is stored: PythonTypeToDataType makes dtBlob of a binary object,
// but dtBytes of plain bytes.
constexpr HelpText Binary = R"(Creates a value for binary columns.

SYNTAX

Binary(value)

ARGUMENTS

value
    A `str`, `bytes`, `bytearray`, `array.array`, or `binary` object.

RETURN VALUE

A `binary` object.)";

}  // namespace ModuleDocs
