import { expect, test } from "vitest";
import { parseDelimitedTable } from "../../facts/artifacts/tables.ts";
import { splitFileViewText } from "./file-view-text.ts";
import {
  formatGridNumber,
  numericColumns,
  sortAfterClick,
  statsOf,
  visibleRows,
} from "./grid-values.ts";
import { gridWindow } from "./grid-window.ts";
import { readBullets } from "./slide-bullets.ts";

test.each([
  ["12345", "Order ID", "12345"],
  ["1234", "user_id", "1,234"],
  ["1234.5", "Revenue", "$1,234.50"],
  ["-12", "Price", "-$12"],
  ["$1,200", "Amount", "$1,200"],
  ["0.125", "Growth rate", "12.5%"],
  ["1.0", "Growth rate", "100%"],
  ["2", "Growth rate", "2"],
  ["0.0004", "Growth rate", "0.0004"],
  ["0.00068", "p", "0.00068"],
  ["01760000000", "Contact", "01760000000"],
  ["+49301234567", "Contact", "+49301234567"],
  ["1234567890123456789", "Account", "1234567890123456789"],
])("%s below %s shows as %s", (cell, header, shown) => {
  expect(formatGridNumber(cell, header, true, "en")).toBe(shown);
});

test("all rows are filtered, sorted and summed up, but for those that are sums themselves", () => {
  const headers = ["Bird", "Pairs"];
  const pairs = ["9", "10", "", "x", "$1,000"].map((count, row) => [`Bird ${row}`, count]);
  const table = { headers, rows: [...pairs, ["Total", "1019"]] };
  expect(numericColumns(table)).toEqual([false, true]);
  const sort = sortAfterClick(sortAfterClick(undefined, 1), 1);
  expect(sort).toEqual({ column: 1, isDescending: true });
  expect(sortAfterClick(sort, 1)).toBeUndefined();
  const found = visibleRows(table, " BIRD ", sort, "en");
  expect(found.map(([, count]) => count)).toEqual(["x", "$1,000", "10", "9", ""]);
  expect(statsOf(table, [false, true], undefined)).toEqual({
    column: 1,
    sum: 1019,
    average: 1019 / 3,
  });
});

test("numbers with decimal commas are sorted and summed up as such", () => {
  const table = parseDelimitedTable(
    "Kundennummer;Telefon;Preis\n01067;01760000000;1,50\n01069;01760000001;1.002,25",
  );
  const isNumeric = numericColumns(table);
  expect(isNumeric).toEqual([false, false, true]);
  expect(statsOf(table, isNumeric, undefined)).toMatchObject({ column: 2, sum: 1003.75 });
  const [first] = visibleRows(table, "", { column: 2, isDescending: true }, "de");
  expect(first).toEqual(["01069", "01760000001", "1.002,25"]);
});

test("of a table with 16,000 columns and a million rows, only what is in sight is drawn", () => {
  const starts = Array.from({ length: 16_001 }, (_, column) => column * 100);
  const view = { top: 280_000, left: 500_000, width: 800, height: 560 };
  const { first, end, firstColumn, endColumn } = gridWindow(view, starts, 1_000_000);
  expect(first).toBeLessThan(10_000);
  expect(end).toBeGreaterThan(10_020);
  expect([end - first < 90, endColumn - firstColumn < 16]).toEqual([true, true]);
  expect([firstColumn < 5000, endColumn > 5008]).toEqual([true, true]);
});

test("a document's own notes stand apart from it, and the lines of a tool's answer lose their numbers", () => {
  const text = `---\nname: tide-table\ndescription: >\n  Tells of\n  tides.\nlicence: "a \\"free\\" one"\n---\n\n# Tide table (Tide-Table)\n\nHello`;
  const split = {
    frontMatter: {
      name: "tide-table",
      description: "Tells of\ntides.",
      fields: [{ key: "licence", value: 'a "free" one' }],
    },
    title: "Tide table",
    body: "Hello",
  };
  expect(splitFileViewText(text)).toEqual(split);
  const numbered = text.split("\n").map((line, index) => `${index + 1}: ${line}`);
  const head = "Created At: now\nFile Path: /a.md\nShowing lines 1 to 40 of 120\n";
  expect(splitFileViewText(head + numbered.join("\n"))).toEqual(split);
  const list = "---\n- not a field\n---\nText";
  expect(splitFileViewText(list)).toEqual({ body: list });
});

test("figures of a slide stand out, and points have headings", () => {
  const bullets = [
    "Revenue: $4.2M — up 12%",
    "Growth: 25% YoY",
    "Key insight: customers prefer speed",
    "Plain",
  ];
  expect(readBullets(bullets)).toEqual({
    metrics: [
      { label: "Revenue", value: "$4.2M", detail: "up 12%" },
      { label: "Growth", value: "25% YoY" },
    ],
    points: [{ heading: "Key insight", body: "customers prefer speed" }, { body: "Plain" }],
  });
});
