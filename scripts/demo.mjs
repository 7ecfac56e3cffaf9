import "./node-version.mjs";
import { homedir } from "node:os";
import { join } from "node:path";
import { install, requireScreen } from "./install.mjs";

requireScreen();
install();
const { runnerImport } = await import("vite");
const { root } = await import("./vite-configs.mjs");
const double = join(root, "tests/doubles/gemini-api.ts");
const { module } = await runnerImport(double, { configFile: false, root, logLevel: "error" });
const gemini = await module.startGeminiDouble();
// Whatever has no script is answered "Hello!".
gemini.script("Look around", [
  { text: "I look.", calls: [{ name: "exec_command", args: { cmd: "ls -a" } }] },
  { text: "That is all there is." },
]);

// Agents keep their settings and accounts in the user's home, too, so this program has another.
const home = join(homedir(), ".zundra-demo");
for (const name of ["CODEX_HOME", "CLAUDE_CONFIG_DIR"]) delete process.env[name];
Object.assign(process.env, {
  // Without it the screen may stay closed to who has another home.
  XAUTHORITY: process.env.XAUTHORITY ?? join(homedir(), ".Xauthority"),
  HOME: home,
  USERPROFILE: home,
  ZUNDRA_HOME: join(home, ".zundra"),
  ZUNDRA_CERTIFICATION: "1",
  ZUNDRA_TEST_GEMINI_URL: gemini.url,
  ZUNDRA_SERVER_API_KEY: gemini.key,
});
await import("./dev.mjs");
