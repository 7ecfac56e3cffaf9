import { pathBaseName } from "@zundra/protocol/paths";
import type { ShareOptions, ShareRecord, ShareSettings } from "@zundra/protocol/records/shares";
import type { WorkspaceSnapshot } from "../../../store/snapshot.ts";

export type ShareMode = ShareSettings["kind"];
export type ShareAsset = ShareOptions["assets"][number];
export type ArtifactHint = NonNullable<WorkspaceSnapshot["shareArtifactHint"]>;
/** When a link ends: as it does now, never, or so many days from now. "" leaves a link without an end. */
export type Expiry = "keep" | "none" | "" | "1" | "7" | "30";

const dayMs = 24 * 60 * 60 * 1000;
const shortestPassword = 6;

/** What the user has chosen so far. */
export interface ShareForm {
  /** "c" a conversation, "a" one artifact of it. */
  mode: ShareMode;
  /** The link that is shown and changed; a new one is made without it. */
  link: ShareRecord | undefined;
  turnIds: ReadonlySet<string>;
  assetIds: ReadonlySet<string>;
  allowFork: boolean;
  usesPassword: boolean;
  /** A new one; empty keeps the one there is. */
  password: string;
  removesPassword: boolean;
  expiry: Expiry;
  redact: boolean;
  /** The service has found secrets in files, which no message told. */
  needsReview: boolean;
}

const generated = ({ source }: ShareAsset) => source === "generated";

/** The files of which one can be shared by itself. */
function artifactsOf({ assets }: ShareOptions): ShareAsset[] {
  const made = assets.filter(generated);
  return made.length > 0 ? made : assets;
}

const idsOf = (records: readonly { id: string }[]) => records.map(({ id }) => id);

const remaining = (ids: readonly string[] | undefined, known: readonly { id: string }[]) => {
  const all = new Set(idsOf(known));
  return (ids ?? []).filter((id) => all.has(id));
};

/** The messages of a link that are still there; all where it doesn't list them. */
const turnsOf = (link: ShareRecord | undefined, { turns }: ShareOptions) =>
  link?.turnIds ? remaining(link.turnIds, turns) : idsOf(turns);

/** A link as it is, even if all that it had is gone. A chat without one is suggested whole. */
export function shareForm(
  options: ShareOptions,
  mode: ShareMode,
  chosen: { link?: ShareRecord | undefined; fileId?: string | undefined } = {},
): ShareForm {
  const { assets, shares } = options;
  const { fileId } = chosen;
  const ofMode = shares.filter(({ kind }) => kind === mode);
  const withFile = ofMode.find(({ assetIds }) => fileId && assetIds?.includes(fileId));
  const link = chosen.link ?? (mode === "a" && fileId ? withFile : ofMode[0]);
  const usual = mode === "a" ? artifactsOf(options).slice(0, 1) : assets.filter(generated);
  const files = link ? remaining(link.assetIds, assets) : idsOf(usual);
  return {
    mode,
    link,
    turnIds: new Set(turnsOf(link, options)),
    assetIds: new Set(mode === "a" && fileId ? [fileId] : files),
    allowFork: link?.allowFork !== false,
    usesPassword: link?.protected === true,
    password: "",
    removesPassword: false,
    expiry: link?.expiresAt ? "keep" : "",
    redact: false,
    needsReview: false,
  };
}

const nameOf = (path: string | undefined) => pathBaseName(path).trim().toLowerCase();

const fits: Partial<Record<ArtifactHint["kind"], (asset: ShareAsset) => boolean>> = {
  html: ({ interactive, name }) => interactive || /\.html?$/i.test(name),
  svg: ({ mime, name }) => mime === "image/svg+xml" || /\.svg$/i.test(name),
  mermaid: ({ name }) => /\.mmd$/i.test(name),
  image: ({ mime }) => mime.startsWith("image/"),
};

/** The file that is shown in the canvas, among those that can be shared. */
export function shareArtifactCandidate(
  options: ShareOptions,
  { filePath, name, turnId, kind }: ArtifactHint,
): ShareAsset | undefined {
  const artifacts = artifactsOf(options);
  const ofTurn = artifacts.filter((asset) => turnId && asset.turnId === turnId);
  for (const wanted of [filePath, name].map(nameOf).filter(Boolean)) {
    const found = [...ofTurn, ...artifacts].find((asset) => nameOf(asset.name) === wanted);
    if (found) return found;
  }
  return ofTurn.find(fits[kind] ?? (() => true));
}

/** The form with which the dialog opens. */
export function firstShareForm(options: ShareOptions, hint: ArtifactHint | null): ShareForm {
  if (!hint || options.assets.length === 0) return shareForm(options, "c");
  const file = shareArtifactCandidate(options, hint) ?? artifactsOf(options)[0];
  return shareForm(options, "a", { fileId: file?.id });
}

/** Shows a link as it is now. */
export const formOfLink = (options: ShareOptions, link: ShareRecord): ShareForm =>
  shareForm(options, link.kind, {
    link,
    fileId: link.kind === "a" ? remaining(link.assetIds, options.assets)[0] : undefined,
  });

/** The link is gone. Only the user ticks anything, and what it had isn't public for longer now. */
function withoutLink(form: ShareForm): ShareForm {
  const { expiry } = form;
  const until = expiry === "keep" ? "1" : expiry === "none" ? "" : expiry;
  return { ...form, link: undefined, removesPassword: false, expiry: until };
}

/** What the user had chosen before the links became others. One of them shows what it has now. */
export function formAgain(options: ShareOptions, form: ShareForm): ShareForm {
  if (!form.link) return form;
  const link = options.shares.find(({ id }) => id === form.link?.id);
  return link ? formOfLink(options, link) : withoutLink(form);
}

const isSame = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && new Set([...a, ...b]).size === a.length;

/** What follows from the choices. */
export interface ShareChoice {
  artifacts: readonly ShareAsset[];
  artifact: ShareAsset | undefined;
  /** Of the chosen messages. */
  files: readonly ShareAsset[];
  /** What becomes public. */
  turnIds: readonly string[];
  assetIds: readonly string[];
  isSensitive: boolean;
  /** Something isn't as the link has it. */
  isChanged: boolean;
  /** So many messages came after the link was made, or were left out. */
  newer: number;
  canPublish: boolean;
}

export function shareChoice(options: ShareOptions, form: ShareForm): ShareChoice {
  const { turns, assets } = options;
  const { mode, link } = form;
  const artifacts = artifactsOf(options);
  const artifact = artifacts.find(({ id }) => form.assetIds.has(id));
  const files = assets.filter(({ turnId }) => form.turnIds.has(turnId));
  const chosen = mode === "a" ? (artifact ? [artifact] : []) : files;
  const assetIds = idsOf(chosen.filter(({ id }) => form.assetIds.has(id)));
  const turnIds =
    mode === "a"
      ? chosen.map(({ turnId }) => turnId)
      : idsOf(turns).filter((id) => form.turnIds.has(id));

  const published = new Set(turnIds);
  const isSensitive =
    form.needsReview || turns.some(({ id, secret }) => secret && published.has(id));
  const listed = link?.turnIds?.length ?? 0;
  const hasNewer = mode === "c" && listed > 0 && turns.length > listed;
  const length = form.password.length;
  const isPasswordIncomplete =
    form.usesPassword && length < shortestPassword && (length > 0 || !link?.protected);
  return {
    artifacts,
    artifact,
    files,
    turnIds,
    assetIds,
    isSensitive,
    isChanged:
      !link ||
      (mode === "c" && !isSame(turnIds, turnsOf(link, options))) ||
      !isSame(assetIds, remaining(link.assetIds, assets)) ||
      form.allowFork !== (link.allowFork !== false) ||
      length > 0 ||
      // Else the link could be copied as if it had the password that is asked for.
      form.usesPassword !== (link.protected === true) ||
      form.expiry !== (link.expiresAt ? "keep" : "") ||
      (isSensitive && form.redact),
    newer: hasNewer ? turns.filter(({ id, secret }) => !secret && !form.turnIds.has(id)).length : 0,
    canPublish:
      turnIds.length > 0 &&
      (!isSensitive || form.redact) &&
      (mode === "c" || assetIds.length === 1) &&
      !isPasswordIncomplete,
  };
}

/** Adds the messages that the link doesn't have, and what was made in them. A secret is only added by hand. */
export function withNewer({ turns, assets }: ShareOptions, form: ShareForm): ShareForm {
  const listed = new Set(form.link?.turnIds);
  const added = new Set(idsOf(turns.filter(({ id, secret }) => !secret && !listed.has(id))));
  const made = assets.filter((asset) => generated(asset) && added.has(asset.turnId));
  return {
    ...form,
    turnIds: new Set([...form.turnIds, ...added]),
    assetIds: new Set([...form.assetIds, ...idsOf(made)]),
  };
}

export function shareSettings(
  form: ShareForm,
  { turnIds, assetIds }: ShareChoice,
  now: number,
): ShareSettings {
  const { mode: kind, redact, allowFork, password, removesPassword, expiry, link } = form;
  const days = Number(expiry);
  return {
    kind,
    turnIds: [...turnIds],
    assetIds: [...assetIds],
    redact,
    allowFork,
    ...(password ? { password } : removesPassword && { removePassword: true }),
    ...(expiry === "none" && { expiresAt: null }),
    ...(days > 0 && { expiresAt: now + days * dayMs }),
    ...(link?.generation !== undefined && { expectedGeneration: link.generation }),
  };
}
