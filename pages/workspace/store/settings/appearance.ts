import type { Appearance } from "@zundra/protocol/records/preferences";
import { readStoredWord, storeWord } from "./stored-settings.ts";

/** What one can choose from, with the keys of its texts. */
export const themeOptions = [
  { value: "system", label: "general.themeSystem", description: "shell.themeSystemDesc" },
  { value: "light", label: "general.themeLight", description: "shell.themeLightDesc" },
  { value: "dark", label: "general.themeDark", description: "shell.themeDarkDesc" },
] as const satisfies readonly { value: Appearance; label: string; description: string }[];

export const isAppearance = (value: unknown): value is Appearance =>
  themeOptions.some((option) => option.value === value);

export const readStoredAppearance = (storage?: Pick<Storage, "getItem">): Appearance | undefined =>
  readStoredWord("appearance", isAppearance, storage);

export const storeAppearance = (appearance: Appearance): void =>
  storeWord("appearance", appearance);

const frameColours = { light: "#f6f8fb", dark: "#1c202a" };

/** The two frames after a change of theme, in which nothing may fade. */
let pendingFrame: number | undefined;

/** Turns a document light or dark. */
export function applyAppearance(
  root: HTMLElement,
  appearance: Appearance,
  systemIsDark: boolean,
): void {
  const { dataset } = root;
  const before = dataset.theme;
  const system = systemIsDark ? "dark" : "light";
  const theme = appearance === "system" ? system : appearance;
  dataset.appearance = appearance;
  root.style.colorScheme = theme;
  root.ownerDocument
    .querySelector("meta[name=theme-color]")
    ?.setAttribute("content", frameColours[theme]);
  if (before === theme) return;

  if (before) dataset.themeSwitching = "true";
  dataset.theme = theme;
  if (before) endSwitching(root);
}

function endSwitching(root: HTMLElement): void {
  // The new colours must be worked out while transitions are off.
  root.getBoundingClientRect();
  if (pendingFrame !== undefined) cancelAnimationFrame(pendingFrame);
  pendingFrame = requestAnimationFrame(() => {
    pendingFrame = requestAnimationFrame(() => {
      pendingFrame = undefined;
      delete root.dataset.themeSwitching;
    });
  });
}

const systemTheme = () => matchMedia("(prefers-color-scheme: dark)");

/** Paints the page as it was last time, or as it is asked to be. */
export function applyStoredAppearance(preferred?: unknown): void {
  const appearance = isAppearance(preferred) ? preferred : (readStoredAppearance() ?? "system");
  applyAppearance(document.documentElement, appearance, systemTheme().matches);
}

/** Keeps to an appearance, and with "system" to the system's, until the returned function is called. */
export function followAppearance(appearance: Appearance): () => void {
  const system = systemTheme();
  const apply = () => applyAppearance(document.documentElement, appearance, system.matches);
  storeAppearance(appearance);
  apply();
  system.addEventListener("change", apply);
  return () => system.removeEventListener("change", apply);
}
