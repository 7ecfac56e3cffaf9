import { win32 } from "node:path";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";

type Environment = Readonly<Record<string, unknown>>;

/**
 * The environment of an agent on Windows that may see nothing of the user's profile: every folder
 * that programs look for lies in the private folder `home`.
 */
export function win32IsolatedRuntimeEnv(
  home: string,
  baseEnv: Environment,
): Record<string, string> {
  const { root } = win32.parse(home);
  const drive = root.replace(/[\\/]+$/, "");
  const homePath = home.slice(drive.length) || "\\";

  const systemRoot =
    text(baseEnv.SYSTEMROOT) ??
    text(process.env.SYSTEMROOT) ??
    text(process.env.WINDIR) ??
    "C:\\Windows";
  const system = win32.join(systemRoot, "System32");
  const path = text(baseEnv.PATH);
  const systemPath = [
    system,
    systemRoot,
    win32.join(system, "Wbem"),
    win32.join(system, "WindowsPowerShell", "v1.0"),
  ];

  const roaming = privateFolder(home, ["AppData", "Roaming"]);
  const local = privateFolder(home, ["AppData", "Local"]);
  const temporary = privateFolder(home, ["tmp"]);
  return {
    ...textsOf(baseEnv),
    HOME: home,
    USERPROFILE: home,
    HOMEDRIVE: drive || "C:",
    HOMEPATH: homePath,
    APPDATA: roaming,
    XDG_CONFIG_HOME: roaming,
    LOCALAPPDATA: local,
    XDG_DATA_HOME: local,
    XDG_CACHE_HOME: win32.join(local, "Cache"),
    TEMP: temporary,
    TMP: temporary,
    TMPDIR: temporary,
    SYSTEMROOT: systemRoot,
    WINDIR: systemRoot,
    COMSPEC: text(baseEnv.COMSPEC) ?? text(process.env.COMSPEC) ?? win32.join(system, "cmd.exe"),
    PATHEXT: text(baseEnv.PATHEXT) ?? text(process.env.PATHEXT) ?? ".COM;.EXE;.BAT;.CMD",
    // A search path that begins so was made for another system.
    PATH: path && !path.startsWith("/usr/bin") ? path : systemPath.join(";"),
  };
}

function privateFolder(home: string, names: string[]): string {
  return process.platform === "win32"
    ? privateRuntimeDirectory(home, names)
    : win32.join(home, ...names);
}

function text(value: unknown): string | undefined {
  return typeof value === "string" && value !== "" ? value : undefined;
}

function textsOf(environment: Environment): Record<string, string> {
  return Object.fromEntries(
    Object.entries(environment).filter(
      (entry): entry is [string, string] => typeof entry[1] === "string",
    ),
  );
}
