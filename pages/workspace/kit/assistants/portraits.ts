import type { PersonalBot } from "@zundra/protocol/records/assistants";

type Worn = Pick<PersonalBot, "id" | "avatar" | "roleKind">;

/** The first is the chief of staff's. */
export const portraitPresets = [
  "ink-quill",
  "ink-harbor",
  "ink-meadow",
  "ink-marble",
  "ink-lagoon",
  "ink-heron",
  "ink-birch",
  "ink-cat",
  "ink-shiba",
  "ink-owl",
  "ink-fox",
  "ink-coffee",
  "ink-plant",
] as const;
export type PortraitPreset = (typeof portraitPresets)[number];

const [chiefsPortrait, ...specialistsPortraits] = portraitPresets;

/** Portraits of earlier versions, by what stands for them now. */
const retired: Partial<Record<PortraitPreset, readonly string[]>> = {
  "ink-quill": ["film-quill", "astrolabe"],
  "ink-harbor": ["film-harbor", "zoo-bunny", "tableau-basalt"],
  "ink-meadow": ["film-meadow", "tableau-cinder"],
  "ink-marble": ["film-marble", "zoo-buffalo", "tableau-tundra", "tableau-mistral"],
  "ink-lagoon": ["film-lagoon", "zoo-sheep"],
  "ink-heron": ["film-heron", "chronicle", "tableau-quasar"],
  "ink-birch": ["film-coast", "compass-rose", "zoo-otter", "tableau-glacier"],
  "ink-cat": ["film-cat", "lantern", "zoo-fennec"],
  "ink-shiba": ["film-shiba", "zoo-cheetah"],
  "ink-owl": ["film-owl", "owl"],
  "ink-fox": ["film-fox", "prism", "zoo-fox", "tableau-canyon"],
  "ink-coffee": ["film-arch", "constellation", "tableau-obsidian"],
  "ink-plant": ["film-botanical", "botanical", "zoo-sloth"],
};

const presetNamed = (name: string): PortraitPreset | undefined =>
  portraitPresets.find((preset) => preset === name || retired[preset]?.includes(name));

export function presetForBot(id: string, roleKind?: PersonalBot["roleKind"]): PortraitPreset {
  if (roleKind === "chief-of-staff") return chiefsPortrait;
  let hash = 0;
  for (let at = 0; at < id.length; at += 1) hash = (hash * 31 + id.charCodeAt(at)) >>> 0;
  return specialistsPortraits[hash % specialistsPortraits.length] ?? chiefsPortrait;
}

export const portraitOf = ({ id, avatar, roleKind }: Worn): PortraitPreset =>
  presetNamed(avatar) ?? presetForBot(id, roleKind);

/** The light that falls on the page around them; the others have none. */
const tones: Partial<Record<PortraitPreset, string>> = {
  "ink-harbor": "cerulean",
  "ink-owl": "cerulean",
  "ink-birch": "cerulean",
  "ink-meadow": "sage",
  "ink-shiba": "sage",
  "ink-plant": "sage",
  "ink-lagoon": "lavender",
};

export const portraitTone = (bot: Worn): string | undefined => tones[portraitOf(bot)];

/** The word that names a portrait: "Quill". */
export const portraitLabel = (preset: PortraitPreset): string =>
  preset.charAt(4).toUpperCase() + preset.slice(5);

export function portraitPicture(portrait: string): string {
  // The development server's pictures may have changed under the same name.
  const isInDevelopment = globalThis.location?.protocol === "http:";
  const name = presetNamed(portrait) ?? chiefsPortrait;
  return `assets/assistants/${name}.webp${isInDevelopment ? "?v=ink1" : ""}`;
}

/** The user's own photo where it is known, else the portrait. */
export function assistantAvatarSrc(bot: Worn, photos: Readonly<Record<string, string>>): string {
  const photo = bot.avatar === "custom" ? photos[bot.id] : undefined;
  return photo || portraitPicture(portraitOf(bot));
}

/** One that nobody wears yet, if there is any. */
export function defaultPortraitFor(bots: readonly Worn[]): PortraitPreset {
  const worn = new Set(bots.map(portraitOf));
  if (bots.some(({ roleKind }) => roleKind === "chief-of-staff")) worn.add(chiefsPortrait);
  return portraitPresets.find((preset) => !worn.has(preset)) ?? "ink-harbor";
}

export const avatarKind = ({ avatar }: Pick<Worn, "avatar">): "custom" | "editorial" =>
  avatar === "custom" ? "custom" : "editorial";
