import { pathBaseName } from "@zundra/protocol/paths";

/** "3:20"; minutes go on beyond the hour. */
export function formatMediaTime(seconds: number): string {
  const total = Number.isFinite(seconds) && seconds > 0 ? Math.round(seconds) : 0;
  return `${Math.floor(total / 60)}:${String(total % 60).padStart(2, "0")}`;
}

export interface MediaTitle {
  title: string;
  /** "WAV"; "" for a name without one. */
  extension: string;
}

/** What a file is called: by its label, unless that is a path. */
export function mediaTitle(path: string, label = ""): MediaTitle {
  const name = pathBaseName(path);
  const dot = name.lastIndexOf(".");
  const given = label.trim();
  const isName = given !== "" && !/[/\\]/.test(given);
  return {
    title: isName ? given : name || "Media",
    extension: dot < 0 ? "" : name.slice(dot + 1).toUpperCase(),
  };
}

const playable = {
  audio: /^data:audio\/(?:wav|mpeg|ogg|flac|mp4|webm);base64,|^blob:(?:https?|file):/,
  video: /^data:video\/(?:mp4|webm|quicktime);base64,|^blob:(?:https?|file):/,
};

export type PlayedKind = keyof typeof playable;

/** Whether an address is that of a sound or film which is here already. */
export const isPlayable = (address: string, kind: PlayedKind): boolean =>
  playable[kind].test(address.slice(0, 100));

const speeds = [0.75, 1, 1.25, 1.5, 2];

/** The speed after `rate`; the first again after the last. */
export const nextSpeed = (rate: number): number => speeds[speeds.indexOf(rate) + 1] ?? 0.75;
