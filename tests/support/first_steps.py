"""What ./try runs when it is given no program. With `python -i` the connection stays open for the prompt."""
import os
import sys

import postgresql

connection = postgresql.connect(
    Server=os.environ["PGHOST"], Port=os.environ["PGPORT"], Database=os.environ["PGDATABASE"],
    UserId=os.environ["PGUSER"], Password=os.environ["PGPASSWORD"])
cursor = connection.cursor()

if sys.flags.interactive:
    print(cursor.execute("SELECT version()").fetchone()[0])
    print("""
`connection` and `cursor` are open. For instance:

    cursor.execute("SELECT * FROM generate_series(1, :last)", (3,)).fetchall()
""")
else:
    cursor.execute("CREATE TEMPORARY TABLE planets (name text, discovered date)")
    cursor.executemany("INSERT INTO planets VALUES (:name, :discovered)",
                       [("Uranus", postgresql.Date(1781, 3, 13)), ("Neptune", postgresql.Date(1846, 9, 23))])
    for name, discovered in cursor.execute("SELECT * FROM planets WHERE discovered < :day ORDER BY 2",
                                           (postgresql.Date(1900, 1, 1),)):
        print(name, "was discovered on", discovered.strftime("%d %B %Y"))
    connection.close()
