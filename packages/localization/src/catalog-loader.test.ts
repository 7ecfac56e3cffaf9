import { expect, test, vi } from "vitest";
import {
  type CatalogModule,
  compactCatalog,
  createCatalogLoader,
  expandCatalog,
} from "./catalog-loader.ts";

const english = { yes: "Yes", no: "No", files: { one: "{count} file", other: "{count} files" } };
const spanish = {
  yes: "Sí",
  no: "No",
  files: { one: "{count} archivo", other: "{count} archivos" },
};

test("a compact catalogue expands to what it was made from", () => {
  const compact = compactCatalog(english, spanish);
  expect(compact).toEqual(["Sí", 0, spanish.files]);
  expect(expandCatalog(english, compact)).toEqual(spanish);
  expect(expandCatalog(english, spanish)).toBe(spanish);
});

test("a compact catalogue that doesn't fit the English texts is refused", () => {
  expect(() => expandCatalog(english, ["Sí", 0])).toThrow("Invalid compact language catalog.");
  expect(() => expandCatalog(english, ["Sí", 0, [] as never])).toThrow(
    "Invalid compact language entry.",
  );
  expect(() => compactCatalog(english, { yes: "Sí" })).toThrow("Incomplete language catalog.");
});

test("a catalogue is loaded once, and again only after a failure", async () => {
  const importSpanish = vi
    .fn<() => Promise<CatalogModule>>(() => Promise.resolve({ default: spanish }))
    .mockRejectedValueOnce(new Error("offline"));
  const load = createCatalogLoader({ "./locales/es.json": importSpanish });

  await expect(load({ id: "es" })).rejects.toThrow("offline");
  const [first, second] = await Promise.all([load({ id: "es" }), load({ id: "es" })]);
  expect(first).toBe(second);
  expect(importSpanish).toHaveBeenCalledTimes(2);

  await expect(load({ id: "en" })).resolves.toEqual({});
  await expect(load({ id: "fr" })).rejects.toThrow("Language catalog is unavailable.");
});
