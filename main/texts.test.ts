import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { messages } from "@zundra/localization/messages";
import { expect, test } from "vitest";

const asked = /\b(?:t|translate|UserError)\(\s*"([^"]+)"/g;

/** Types let every key pass, since many are put together. */
test("every text that the code names is there", () => {
  const unknown = ["main", "packages", "pages"].flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: "utf8" })
      .filter((name) => /(?<!\.test)\.tsx?$/.test(name) && !name.includes("node_modules"))
      .flatMap((name) =>
        Array.from(readFileSync(join(folder, name), "utf8").matchAll(asked), ([, key = ""]) => key)
          .filter((key) => !Object.hasOwn(messages, key))
          .map((key) => `${folder}/${name}: ${key}`),
      ),
  );
  expect(unknown).toEqual([]);
});
