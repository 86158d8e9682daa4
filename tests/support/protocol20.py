"""What the peers that speak protocol 2.0 have in common."""
import struct


def row(*values):
    """A data row. None is NULL."""
    bits = "".join("0" if value is None else "1" for value in values)
    bits += "0" * (-len(bits) % 8)
    data = b"".join(struct.pack("!i", len(value) + 4) + value for value in values if value is not None)
    return b"D" + bytes(int(bits[i:i + 8], 2) for i in range(0, len(bits), 8)) + data
