import type { DeviceKind } from "./device-glyph.tsx";
import { normalisePlatform } from "../../facts/devices/platforms.ts";

const desktopMac = /\b(?:Mac ?mini|Mac ?Studio|Mac ?Pro|iMac)\b/i;

/** Which picture stands for a device. */
export function deviceKind(
  platform: string | undefined,
  formFactor?: string,
  hardwareModel = "",
): DeviceKind {
  const system = normalisePlatform(platform);
  if (system === "web" || formFactor === "browser") return "web";
  if (formFactor === "tablet") {
    if (system === "android") return "android-tablet";
    return system === "ios" || system === "ipados" ? "ipad" : "tablet";
  }
  if (formFactor === "phone" || formFactor === "mobile") {
    if (system === "android") return "android-phone";
    return system === "ios" ? "iphone" : "phone";
  }
  if (system === "macos")
    return desktopMac.test(hardwareModel) ? "macos-desktop" : "macos-computer";
  return system === "windows" ? "windows-computer" : "computer";
}
