import "./node-version.mjs";
import { execFile, spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { install, quickBrowser } from "./install.mjs";
import { toolFile } from "./tool-files.mjs";
import { testNamed } from "./test-named.mjs";
import { mostScreens, onVirtualScreen } from "./virtual-screen.mjs";

const root = join(import.meta.dirname, "..");

// Colours belong on a terminal, not in a log.
if (!process.stdout.isTTY) process.env.NO_COLOR = "1";

const named = process.argv.slice(2);
if (named.length > 0) process.exit((await testNamed(named)) ? 0 : 1);

function run(tool, args, env) {
  return new Promise((resolve) => {
    const child = spawn(process.execPath, [toolFile(tool), ...args], {
      cwd: root,
      stdio: "inherit",
      env,
    });
    child.on("error", () => resolve(false));
    child.on("exit", (code) => resolve(code === 0));
  });
}

install(["Xvfb", "openbox", "xdotool", "git", ...quickBrowser]);
const { buildChanged } = await import("./build.mjs");

let passed = 0;
let failed = 0;

function count(name, ok) {
  console.log(`${ok ? "✓" : "✗"} ${name}`);
  if (ok) passed += 1;
  else failed += 1;
}

/** What a check has to say comes in one piece, as others speak meanwhile. */
async function check(name, tool, ...args) {
  const problem = await new Promise((resolve) => {
    const options = { cwd: root, maxBuffer: 1e8 };
    execFile(process.execPath, [toolFile(tool), ...args], options, (error, stdout) =>
      resolve(error && stdout + error.message),
    );
  });
  if (problem) console.error(problem);
  count(name, !problem);
}

/** They take the cores that the build and the first tests leave idle. */
const checked = Promise.all([
  check("format", "prettier", "--check", "--log-level", "warn", "."),
  check("lint", "oxlint", "-c", "oxlint.config.mjs", "--type-aware", "--deny-warnings"),
  check("types", "tsc", "-b"),
]);

try {
  await buildChanged({ tests: true });
  count("build", true);
} catch (error) {
  console.error(error);
  count("build", false);
}

const isFailed = ({ status }) => status === "failed";
const hasPassed = ({ status }) => status === "passed";

/** What tests and their programs leave behind goes with the run. */
const scratch = mkdtempSync(join(tmpdir(), "zundra-tests-"));
process.env.TMPDIR = scratch;

/** Resolves with what each test file came to; with nothing when the run itself broke. */
async function runTests(project, screens, files = []) {
  const report = join(scratch, "report.json");
  rmSync(report, { force: true });
  const reporters = ["--reporter=default", "--reporter=json", `--outputFile.json=${report}`];
  const ended = await onVirtualScreen(
    (env) => run("vitest", ["run", "--project", project, ...reporters, ...files], env),
    screens,
  );
  try {
    const results = JSON.parse(readFileSync(report, "utf8")).testResults;
    // An error outside of all tests fails the run as well.
    return ended || results.some(isFailed) ? results : undefined;
  } catch {
    return undefined;
  }
}

/** Tests that failed beside others: too many of them are a fault of ours after all. */
const onlyAlone = [];
const nameOf = ({ name }, { fullName }) => `${relative(root, name)}: ${fullName}`;
const namesOf = (files, isMeant) =>
  files.flatMap((file) => file.assertionResults.filter(isMeant).map((one) => nameOf(file, one)));

/** First all that needs no window, on every core; then the whole program, screen by screen. */
const projects = { "unit*": 1, ...(process.platform !== "win32" && { program: mostScreens }) };
for (const [project, atOnce] of Object.entries(projects)) {
  // Whoever waits for a window should have the computer to himself.
  if (project === "program") await checked;
  let results = await runTests(project, atOnce);
  const broken = results?.filter(isFailed) ?? [];
  // On a busy computer a browser may miss a click, or time run out. What fails alone, too, is a fault.
  if (broken.length > 0 && broken.length <= 3) {
    const files = broken.map(({ name }) => name);
    console.log(`Once more, alone: ${files.map((file) => relative(root, file)).join(", ")}`);
    const again = await runTests(project, 1, files);
    results = again && [...results.filter((file) => !isFailed(file)), ...again];
    const right = new Set(namesOf(again ?? [], hasPassed));
    onlyAlone.push(...namesOf(broken, isFailed).filter((name) => right.has(name)));
  }
  for (const { assertionResults, status } of results ?? []) {
    const wrong = assertionResults.filter(isFailed).length;
    passed += assertionResults.filter(hasPassed).length;
    // A file that can't be loaded, or prepared, fails without a failed test.
    failed += wrong || Number(status === "failed");
  }
  if (!results) failed += 1;
}
rmSync(scratch, { recursive: true, force: true, maxRetries: 5 });

const leftOut = {
  darwin: "tests of the whole program that use mouse and keyboard from outside",
  win32: "tests of the whole program",
}[process.platform];
if (leftOut) console.log(`Left out, since they run on Linux alone: ${leftOut}.`);
if (onlyAlone.length > 0) console.log(["Passed only alone:", ...onlyAlone].join("\n  "));
console.log(`${passed} passed, ${failed} failed`);
process.exit(failed === 0 ? 0 : 1);
