import { afterEach, expect, it, vi } from "vitest";
import { appServerEnvironment } from "./app-server-environment.ts";

afterEach(() => vi.unstubAllEnvs());

it("gives an engine its own settings, and none of the program's keys", async () => {
  vi.stubEnv("PATH", "/usr/bin");
  vi.stubEnv("ZUNDRA_SERVER_API_KEY", "secret");
  vi.stubEnv("RUST_LIB_BACKTRACE", "1");
  vi.stubEnv("NO_PROXY", "intranet");
  vi.stubEnv("no_proxy", undefined);
  const { env } = await appServerEnvironment("/home/staged/bin/codex", {
    bin: "/opt/codex/codex",
    codexHome: "/home/engine",
    token: "token",
    cwd: "/",
    extraEnv: { GEMINI_API_KEY: "secret", PATH: "/elsewhere", no_proxy: "lab", EXTRA: "1" },
  });
  expect(env).toMatchObject({
    CODEX_HOME: "/home/engine",
    ZUNDRA_KEY: "token",
    RUST_LIB_BACKTRACE: "0",
    PATH: "/home/staged/bin:/opt/codex:/usr/bin",
    NO_PROXY: "intranet,lab,127.0.0.1,localhost,::1",
    no_proxy: "intranet,lab,127.0.0.1,localhost,::1",
    EXTRA: "1",
  });
  expect(Object.values(env)).not.toContain("secret");
});
