import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve, sep } from "node:path";
import { install, quickBrowser } from "./install.mjs";
import { toolFile } from "./tool-files.mjs";
import { mostScreens, onVirtualScreen } from "./virtual-screen.mjs";

const root = join(import.meta.dirname, "..");

/** The test that a path leads to, or those in its folder. npm tells where the user typed it. */
function testsAt(path) {
  const place = resolve(process.env.INIT_CWD ?? "", path);
  const found = statSync(place, { throwIfNoEntry: false });
  const files = found?.isDirectory()
    ? readdirSync(place, { recursive: true })
        // Large ones fetch hundreds of megabytes, so they run only by their own names.
        .filter((name) => !/node_modules|\.large\./.test(name))
        .map((name) => join(place, name))
    : [place];
  return found ? files.filter((file) => /\.test\.tsx?$/.test(file)) : [];
}

function projectOf(file) {
  if (file.includes(".large.")) return "large";
  return file.startsWith(join(root, "tests") + sep) ? "program" : "unit*";
}

async function run(project, files) {
  const scratch = mkdtempSync(join(tmpdir(), "zundra-tests-"));
  const args = ["run", "--project", project, ...files];
  try {
    return await onVirtualScreen(
      async (env) => {
        const options = { cwd: root, stdio: "inherit", env: { ...env, TMPDIR: scratch } };
        const vitest = spawn(process.execPath, [toolFile("vitest"), ...args], options);
        const [status] = await once(vitest, "exit");
        return status === 0;
      },
      project === "program" ? Math.min(files.length, mostScreens) : 1,
    );
  } finally {
    rmSync(scratch, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Runs the tests at these paths and no other check. Resolves with whether all passed. */
export async function testNamed(paths) {
  const stray = paths.find((path) => testsAt(path).length === 0);
  if (stray !== undefined) {
    console.error(`${stray} names no test.`);
    return false;
  }
  install(["Xvfb", "openbox", "xdotool", "git", ...quickBrowser]);
  const { buildChanged } = await import("./build.mjs");
  await buildChanged({ tests: true });
  const wanted = paths.flatMap(testsAt);
  let passed = true;
  for (const project of ["unit*", "program", "large"]) {
    const files = wanted.filter((file) => projectOf(file) === project);
    if (files.length > 0 && !(await run(project, files))) passed = false;
  }
  return passed;
}
