import { settings } from "./settings.ts";

/** Proves that newer pages come from us; without it pages are never replaced. */
export const UI_RELEASE_PUBLIC_KEY = settings.releases.pageBundleKey;
