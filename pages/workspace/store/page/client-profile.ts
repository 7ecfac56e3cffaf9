/** What kind of client shows the page. */
export interface ClientProfile {
  platform: "ios" | "android" | "web" | "macos" | "windows";
  shell: "mobile" | "desktop";
  touch: boolean;
}

interface Surroundings {
  /** What the page's root already says that it runs on. */
  client: string | undefined;
  /** The browser's name for the system. */
  system: string;
  width: number;
  hasCoarsePointer: boolean;
}

const isPhone = (platform: string) => platform === "ios" || platform === "android";

const knownPlatforms = ["ios", "android", "web"] as const;

/** Every desktop that is no Mac looks as it does on Windows. */
export function clientProfileOf(surroundings: Surroundings): ClientProfile {
  const { client, system, width, hasCoarsePointer } = surroundings;
  const desktop = system.includes("Mac") ? "macos" : "windows";
  const platform = knownPlatforms.find((known) => known === client) ?? desktop;
  const isNarrowWeb = platform === "web" && width <= 700 && hasCoarsePointer;
  return {
    platform,
    shell: isPhone(platform) || isNarrowWeb ? "mobile" : "desktop",
    touch: isPhone(platform) || hasCoarsePointer,
  };
}
