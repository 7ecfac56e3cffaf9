import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { parseArgs } from "node:util";
import { runnerImport } from "vite";
import { root } from "./vite-configs.mjs";

const usage = `Checks translations against the English texts and the rules of their languages.

  node scripts/check-catalogs.mjs                 every language there is
  node scripts/check-catalogs.mjs de pt-BR        these languages
  node scripts/check-catalogs.mjs /tmp/de.json    a file that is named after its language

  --add <file>     first put new translations into the languages: { "local.key": { "de": "text" } }
  --partial        accept missing texts
  --fixed <file>   texts that must stand word for word: { "de": { "key": "text" } }
`;

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    add: { type: "string" },
    partial: { type: "boolean" },
    fixed: { type: "string" },
    help: { type: "boolean", short: "h" },
  },
});
if (values.help) {
  console.log(usage);
  process.exit(0);
}

const source = join(root, "packages/localization/src");
const locales = join(source, "locales");
const all = existsSync(locales) ? readdirSync(locales) : [];
const files = (positionals.length > 0 ? positionals : all).map((name) => {
  if (positionals.length === 0) return join(locales, name);
  return name.endsWith(".json") ? name : join(locales, `${name}.json`);
});
if (files.length === 0) console.log("There are no translations yet.");

const load = async (file) => {
  const options = { configFile: false, root, logLevel: "error" };
  return (await runnerImport(join(source, file), options)).module;
};
const { checkCatalog } = await load("check/check-catalog.ts");
if (values.add) {
  const { messages } = await load("messages.ts");
  const added = Object.entries(JSON.parse(readFileSync(values.add, "utf8")));
  for (const file of files) addTexts(file, Object.keys(messages), added);
}
const fixedTexts = values.fixed ? JSON.parse(readFileSync(values.fixed, "utf8")) : {};

for (const file of files) {
  const language = basename(file, ".json");
  if (!existsSync(file)) {
    console.log(`✗ ${language}\n  There is no ${file}.`);
    process.exitCode = 1;
    continue;
  }
  const findings = checkCatalog(language, readFileSync(file, "utf8"), {
    partial: values.partial,
    fixed: fixedTexts[language],
  });
  console.log(`${findings.length === 0 ? "✓" : "✗"} ${language}`);
  for (const { where, problem } of findings) {
    console.log(" ", where ? `${where}: ${problem}` : problem);
  }
  if (findings.length > 0) process.exitCode = 1;
}

/** Writes one line a text, in the order of the English ones, so that a change shows as what it is. */
function addTexts(file, order, added) {
  const language = basename(file, ".json");
  const catalog = new Map(Object.entries(JSON.parse(readFileSync(file, "utf8"))));
  for (const [key, texts] of added) if (texts[language]) catalog.set(key, texts[language]);
  const lines = order
    .filter((key) => catalog.has(key))
    .map((key) => `  ${JSON.stringify(key)}: ${JSON.stringify(catalog.get(key))}`);
  writeFileSync(file, `{\n${lines.join(",\n")}\n}\n`);
}
