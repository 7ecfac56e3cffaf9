import { readFileSync } from "node:fs";

// Every command begins with this: an older Node ends somewhere inside, and says nothing that helps.
const { engines } = JSON.parse(readFileSync(new URL("../package.json", import.meta.url), "utf8"));
const oldest = engines.node.replace(">=", "");
const { node } = process.versions;
if (node.localeCompare(oldest, "en", { numeric: true }) < 0) {
  console.error(
    `Zundra needs Node ${oldest} or later, and this is ${node}. Install one from https://nodejs.org, then start again.`,
  );
  process.exit(1);
}
