import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type GeminiDouble, startGeminiDouble } from "../doubles/gemini-api.ts";
import { RunningProgram } from "../program/running-program.ts";
import { addFiles, install, vitePackage } from "../projects/vite-project.ts";
import { Person } from "./person.ts";

const patience = { timeout: 60_000, interval: 100 };
const prompt = "Ask Zundra to build, fix, or explain";

let home: string;
let site: string;
let gemini: GeminiDouble;
let program: RunningProgram;
let ada: Person;

/** No script of the window can look into the frame of a foreign page, so the page tells its server what it shows. */
const files = {
  "package.json": vitePackage,
  "index.html":
    '<title>Lantern Night</title><div id="root"></div><script type="module" src="/main.jsx"></script>',
  "main.jsx": `
    import { createRoot } from "react-dom/client";
    import App from "./App.jsx";
    fetch("/seen/loaded");
    createRoot(document.getElementById("root")).render(<App />);`,
  "App.jsx": `
    import { useEffect } from "react";
    export default function App() {
      const lanterns = "one-lantern";
      useEffect(() => void fetch("/seen/" + lanterns), [lanterns]);
      return <h1>{lanterns}</h1>;
    }`,
  "vite.config.js": `
    import react from "@vitejs/plugin-react";
    import { appendFileSync } from "node:fs";
    const seen = (request, response) => {
      appendFileSync("seen.txt", request.url.slice(1) + " ");
      response.end();
    };
    const told = { name: "seen", configureServer: (server) => void server.middlewares.use("/seen", seen) };
    export default { plugins: [react(), told] };`,
};

beforeAll(async () => {
  // Below the system's temporary folder commands would run in no sandbox.
  const caches = join(homedir(), ".cache");
  mkdirSync(caches, { recursive: true });
  home = mkdtempSync(join(caches, "zundra-road-"));
  site = join(home, "Lanterns");
  addFiles(site, files);
  appendFileSync(join(site, "seen.txt"), "");
  install(site, "vite", "react", "react-dom", "@vitejs/plugin-react");
  gemini = await startGeminiDouble();
  process.env.ZUNDRA_TEST_GEMINI_URL = gemini.url;
  program = await RunningProgram.start(join(home, ".zundra"), [], { HOME: home });
  ada = new Person(program);
  await program.pageIsThere();
}, 120_000);
afterAll(async () => {
  await program.quit();
  await gemini.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

const pageTells = (text: string) =>
  vi.waitFor(() => expect(readFileSync(join(site, "seen.txt"), "utf8")).toBe(text), patience);

test("a person runs a project beside the chat, and sees what the agent changes in it", async () => {
  await program.signIn("Ada");
  await ada.clicks("Add API key");
  await ada.clicks("API key");
  await ada.types(gemini.key);
  await ada.clicks("Save key");
  await ada.sees("API key verified");
  await ada.presses("Escape");
  await ada.clicks("Prepare local environment");
  await ada.sees("Downloading");
  await ada.clicks("New project");
  await ada.chooses("Lanterns");
  await ada.sees("Gemini 4 Hydrogen");

  await ada.clicks("Open Artifacts");
  await ada.sees("Vite development server");
  expect(existsSync(join(site, "node_modules/.vite"))).toBe(false);
  await ada.clicks("Start preview");
  await ada.sees("Running");
  await pageTells("loaded one-lantern ");

  const patch = [
    "*** Begin Patch",
    "*** Update File: App.jsx",
    '-      const lanterns = "one-lantern";',
    '+      const lanterns = "many-lanterns";',
    "*** End Patch",
  ].join("\n");
  gemini.script("More lanterns", [
    { calls: [{ name: "apply_patch", args: { input: patch } }] },
    { text: "There are many now." },
  ]);
  await ada.clicks(prompt);
  await ada.types("More lanterns");
  await ada.presses("Return");
  await ada.sees("There are many now.");
  await pageTells("loaded one-lantern many-lanterns ");
  await ada.sees("Running");

  await ada.clicks("Stop preview");
  await ada.sees("Stopped");
});
