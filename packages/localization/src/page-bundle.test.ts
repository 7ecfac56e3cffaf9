import { build, type Rolldown } from "vite";
import { expect, test } from "vitest";
import { createTranslator } from "./strings.ts";

const page = `
  export { t } from "@zundra/localization/strings";
  export { resolveLanguage } from "@zundra/localization/languages";
  export { loadLanguageCatalog } from "@zundra/localization/page-catalogs";
`;

test("a page bundle gives the same texts as Node and carries English once", async () => {
  const result = await build({
    configFile: false,
    logLevel: "error",
    plugins: [
      {
        name: "page",
        resolveId: (id) => (id.endsWith("/page") ? "page" : null),
        load: (id) => (id === "page" ? page : null),
      },
    ],
    build: { write: false, lib: { entry: "page", formats: ["es"], fileName: "page" } },
  });
  const [{ output }] = result as [Rolldown.RolldownOutput];
  const code = output.map((part) => (part.type === "chunk" ? part.code : "")).join("");
  expect(code.split("The best Gemini agent for real work.")).toHaveLength(2);

  const bundle = (await import(
    /* @vite-ignore */ `data:text/javascript,${encodeURIComponent(output[0].code)}`
  )) as { t: ReturnType<typeof createTranslator> };
  for (const parameters of [{ count: 1 }, { count: 1234 }, { title: "Plan" }]) {
    for (const key of ["usage.turnCount", "window.title", "common.cancel"]) {
      expect(bundle.t(key, parameters)).toBe(createTranslator()(key, parameters));
    }
  }
});
