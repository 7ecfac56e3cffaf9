import { expect, test, vi } from "vitest";
import { win32IsolatedRuntimeEnv } from "./win32-environment.ts";

test("an isolated agent finds every folder of its user in its private home", () => {
  vi.stubEnv("SYSTEMROOT", "C:\\Windows");
  const environment = win32IsolatedRuntimeEnv("D:\\Zundra\\home", {
    APPDATA: "C:\\Users\\anna\\AppData\\Roaming",
    LANG: "de",
    PATH: "/usr/bin:/bin",
    TOKEN: undefined,
    PORT: 1,
  });
  vi.unstubAllEnvs();
  expect(environment).toMatchObject({
    USERPROFILE: "D:\\Zundra\\home",
    HOMEDRIVE: "D:",
    HOMEPATH: "\\Zundra\\home",
    APPDATA: "D:\\Zundra\\home\\AppData\\Roaming",
    LOCALAPPDATA: "D:\\Zundra\\home\\AppData\\Local",
    XDG_CACHE_HOME: "D:\\Zundra\\home\\AppData\\Local\\Cache",
    TEMP: "D:\\Zundra\\home\\tmp",
    COMSPEC: "C:\\Windows\\System32\\cmd.exe",
    LANG: "de",
    PATH: "C:\\Windows\\System32;C:\\Windows;C:\\Windows\\System32\\Wbem;C:\\Windows\\System32\\WindowsPowerShell\\v1.0",
  });
  expect(Object.values(environment).join()).not.toContain("anna");
  expect(Object.keys(environment)).not.toContain("PORT");
});

test.each([
  ["D:\\", "D:", "\\"],
  ["home", "C:", "home"],
  ["\\home", "C:", "\\home"],
])("the home %j has the drive %j and the path %j", (home, drive, path) => {
  const { HOMEDRIVE, HOMEPATH, PATH } = win32IsolatedRuntimeEnv(home, { PATH: "D:\\tools" });
  expect([HOMEDRIVE, HOMEPATH, PATH]).toEqual([drive, path, "D:\\tools"]);
});
