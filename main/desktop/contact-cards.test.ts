import { mkdtempSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { writeContactCard } from "./contact-cards.ts";

test.each([
  ["Ada/Chief.VCF", "Ada_Chief.vcf"],
  ["../../up", ".._.._up.vcf"],
  ["  ", "Assistant.vcf"],
  ["語".repeat(90), `${"語".repeat(80)}.vcf`],
])("the card of %j becomes a file of the folder", (name, file) => {
  const home = mkdtempSync(join(tmpdir(), "zundra-cards-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const folder = join(home, "cards");
  writeContactCard(folder, name, "old");
  const path = writeContactCard(folder, name, "new");
  expect([path, basename(path)]).toEqual([join(folder, file), file]);
  expect([readFileSync(path, "utf8"), statSync(path).mode & 0o777]).toEqual(["new", 0o600]);
});
