const platformNames: Readonly<Record<string, string>> = {
  macos: "macOS",
  windows: "Windows",
  ios: "iOS",
  ipados: "iPadOS",
  android: "Android",
  linux: "Linux",
  web: "Web",
};

const otherNames: Readonly<Record<string, string>> = {
  mac: "macos",
  darwin: "macos",
  win: "windows",
  win32: "windows",
};

/** The platform of a device by the one name that we have for it. */
export function normalisePlatform(platform: string | undefined): string | undefined {
  const name = platform?.trim().toLowerCase() ?? "";
  return otherNames[name] ?? (name || undefined);
}

export const platformLabel = (platform: string): string =>
  platformNames[normalisePlatform(platform) ?? ""] ?? platform;
