import { run } from "@zundra/system/run";

/** The whole program is read for it. */
const limitMs = 120_000;

/** The team that has validly signed an application with its Developer ID. Only macOS can tell. */
export async function signingTeam(
  applicationFolder: string,
  codesign = "/usr/bin/codesign",
): Promise<string | null> {
  const ask = (...args: string[]) =>
    run(codesign, [...args, applicationFolder], {
      env: { PATH: "/usr/bin:/bin" },
      timeoutMs: limitMs,
      maximumBytes: 1024 * 1024,
    });
  try {
    if ((await ask("--verify", "--deep", "--strict")).code !== 0) return null;
    const { code, stderr } = await ask("-dv", "--verbose=2");
    const text = stderr.toString();
    if (code !== 0 || !text.includes("Authority=Developer ID Application:")) return null;
    return /^TeamIdentifier=([A-Z\d]{10})$/m.exec(text)?.[1] ?? null;
  } catch {
    return null;
  }
}
