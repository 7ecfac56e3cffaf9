import { type NativeHelperPlaces, resolveNativeHelper } from "./native-helper.ts";

export interface MacHelperPlaces extends Omit<NativeHelperPlaces, "source"> {
  platform?: NodeJS.Platform;
}

/** One of the helpers that only macOS has. */
export function resolveMacHelper({
  platform = process.platform,
  ...places
}: MacHelperPlaces): string | undefined {
  if (platform !== "darwin") return undefined;
  return resolveNativeHelper({ ...places, source: `${places.name}.m` });
}
