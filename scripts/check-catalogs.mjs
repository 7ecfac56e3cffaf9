import { existsSync, readdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { parseArgs } from "node:util";
import { runnerImport } from "vite";
import { root } from "./vite-configs.mjs";

const usage = `Checks translations against the English texts and the rules of their languages.

  node scripts/check-catalogs.mjs                 every language there is
  node scripts/check-catalogs.mjs de pt-BR        these languages
  node scripts/check-catalogs.mjs /tmp/de.json    a file that is named after its language

  --partial        accept missing texts
  --fixed <file>   texts that must stand word for word: { "de": { "key": "text" } }
`;

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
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

const { module } = await runnerImport(join(source, "check/check-catalog.ts"), {
  configFile: false,
  root,
  logLevel: "error",
});
const fixedTexts = values.fixed ? JSON.parse(readFileSync(values.fixed, "utf8")) : {};

for (const file of files) {
  const language = basename(file, ".json");
  if (!existsSync(file)) {
    console.log(`✗ ${language}\n  There is no ${file}.`);
    process.exitCode = 1;
    continue;
  }
  const findings = module.checkCatalog(language, readFileSync(file, "utf8"), {
    partial: values.partial,
    fixed: fixedTexts[language],
  });
  console.log(`${findings.length === 0 ? "✓" : "✗"} ${language}`);
  for (const { where, problem } of findings) {
    console.log(" ", where ? `${where}: ${problem}` : problem);
  }
  if (findings.length > 0) process.exitCode = 1;
}
