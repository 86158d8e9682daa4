"""Columns of the PostGIS extension, with the server's own functions as the witness."""
import unittest

import postgresql

from database import DatabaseTest, create_table, psql

GEOMETRIES = [
    ("POINT(1 2)", "POINT(1 2)"),
    ("SRID=4326;POINT(13.4 52.5)", "SRID=4326;POINT(13.4 52.5)"),
    ("POINT Z (1 2 3)", "POINTZ(1 2 3)"),
    ("POINT M (1 2 3)", "POINTM(1 2 3)"),
    ("POINT EMPTY", "POINT EMPTY"),
    ("POINT Z EMPTY", "POINTZ EMPTY"),
    ("SRID=25832;LINESTRING(0 0 5,1 1 6)", "SRID=25832;LINESTRING(0 0 5,1 1 6)"),
    # No digit may be lost: the text is all that the program gets.
    ("LINESTRING(0.1 0.30000000000000004,1e20 -123456789.12345678)",
     "LINESTRING(0.1 0.30000000000000004,1E20 -123456789.12345678)"),
    ("MULTIPOINT(1 2,3 4)", "MULTIPOINT((1 2),(3 4))"),
    # A ring closes in X and Y; the measure may go on.
    ("POLYGON M ((0 0 1,1 0 2,1 1 3,0 0 4))", "POLYGONM((0 0 1,1 0 2,1 1 3,0 0 4))"),
    ("GEOMETRYCOLLECTION(POINT(1 2),LINESTRING EMPTY)", "GEOMETRYCOLLECTION(POINT(1 2),LINESTRING EMPTY)"),
    ("MULTISURFACE(CURVEPOLYGON(CIRCULARSTRING(0 0,1 1,0 0)))",
     "MULTISURFACE(CURVEPOLYGON(CIRCULARSTRING(0 0,1 1,0 0)))"),
]


class PostgisTest(DatabaseTest):
    @classmethod
    def setUpClass(cls):
        if psql("SELECT count(*) FROM pg_available_extensions WHERE name = 'postgis'") == "0":
            raise unittest.SkipTest("the server has no PostGIS")
        psql("CREATE EXTENSION IF NOT EXISTS postgis")

    def connect(self, **parameters):
        return super().connect(EnablePgGIS=True, **parameters)

    def test_columns_are_read_as_text(self):
        create_table("shapes", "id int, shape geometry")
        for number, (shape, _) in enumerate(GEOMETRIES):
            self.cursor.execute("INSERT INTO shapes VALUES (:id, :shape)", (number, shape))
        self.cursor.execute("INSERT INTO shapes VALUES (99, NULL)")
        self.connection.commit()
        expected = [text for _, text in GEOMETRIES] + [None]
        for _ in range(2):  # The second time the statement is known.
            rows = self.cursor.execute("SELECT shape FROM shapes ORDER BY id").fetchall()
            self.assertEqual([shape for shape, in rows], expected)

        # What was read stands for the same value when it is written again.
        self.cursor.executemany("UPDATE shapes SET shape = :shape WHERE id = :id AND shape::text = :shape::geometry::text",
                                [{"id": number, "shape": text} for number, text in enumerate(expected[:-1])])
        self.assertEqual(self.cursor.rowcount, len(GEOMETRIES))

    def test_geography(self):
        self.assertEqual(self.fetch("SELECT 'POINT(13.4 52.5)'::geography"), "SRID=4326;POINT(13.4 52.5)")

    def test_type_cast_to_text(self):
        self.cursor.addtypecast("shape", str)
        self.assertEqual(self.fetch("SELECT 'POINT(1 2)'::geometry AS shape"), "POINT(1 2)")

    def test_without_the_setting(self):
        cursor = super().connect(EnablePgGIS=False).cursor()
        ((value,),) = cursor.execute("SELECT 'POINT(1 2)'::geometry").fetchall()
        self.assertEqual(value, psql("SELECT 'POINT(1 2)'::geometry"))
        self.assertEqual(value, "0101000000000000000000F03F0000000000000040")


if __name__ == "__main__":
    unittest.main()
