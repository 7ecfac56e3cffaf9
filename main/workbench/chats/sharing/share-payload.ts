import { cleanConversationTitle } from "@zundra/protocol/conversation-title";
import { canonicalAgentId } from "@zundra/protocol/engine-identity";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import {
  type ShareOptions,
  type ShareSettings,
  shareSettingsSchema,
} from "@zundra/protocol/records/shares";
import { agentIdSchema, effortSchema } from "@zundra/protocol/schemas";
import {
  hasShareSecret,
  linkTargets,
  MAX_ASSET_BYTES,
  MAX_TOTAL_ASSET_BYTES,
  MAX_TRANSCRIPT_BYTES,
  privatePlaces,
  type PublicShareItem,
  publicShareItems,
  publicShareText,
  stripPrivateSharePaths,
  withShareAddresses,
} from "@zundra/protocol/sharing";
import { recordsIn, textOf, textStart } from "@zundra/protocol/values";
import { sha256 } from "@zundra/system/sha256";
import { mapInSteps } from "@zundra/system/steps";
import { realPathOf } from "../../../files/real-path.ts";
import {
  collectTurnSources,
  resolveSharedSources,
  sourceTextForTurn,
  type SourceTitle,
} from "../source-references.ts";
import { namedFile, type ShareAccess, type ShareSurroundings } from "./share-files.ts";
import { cleanShareFile } from "./clean-share-file.ts";
import { cleaningBy, type CleaningRules } from "./cleaning.ts";
import { framedPage } from "./framed-page.ts";
import {
  type ShareAsset,
  type ShareMessage,
  type ShareTurn,
  shareTurns,
  type ShowText,
  turnIdOf,
} from "./share-turns.ts";

const longestLabel = 90;
const mostTurns = 1000;
const mostAssets = 64;
const usualModel = "gemini-4-hydrogen";

/** Under this name the cloud knows a chat that lives on this computer, without learning which one it is. */
export const deviceShareChatKey = (chatId: string): string =>
  `device-${sha256(`Zundra device share\0${chatId}`).slice(0, 32)}`;

interface PublicTurn {
  id: string;
  status: string;
  agent: string;
  model: string;
  effort: string;
  startedAt: string;
  completedAt?: string;
  messages: ShareMessage[];
  items: PublicShareItem[];
  sources?: SourceTitle[];
}

interface PublicAsset extends Pick<
  ShareAsset,
  "id" | "turnId" | "itemId" | "source" | "name" | "mime" | "interactive"
> {
  contentBase64: string;
  /** Of a web page: the same with its own files inside. */
  frameContentBase64?: string;
}

/** All that becomes public, and how. */
export interface SharePayload extends Omit<ShareSettings, "turnIds" | "assetIds"> {
  chatKey: string;
  title: string;
  createdAt: string;
  turns: PublicTurn[];
  assets: PublicAsset[];
}

const placesOf = (
  { cwd, additionalDirectories = [] }: ChatRecord,
  { home, account = "" }: ShareSurroundings,
  inCode = false,
) =>
  privatePlaces({
    folders: [...(cwd ? [cwd] : []), ...additionalDirectories],
    home,
    account,
    inCode,
  });

/** What of a chat can be shared. */
export async function localShareChoices(
  chat: ChatRecord,
  surroundings: ShareSurroundings,
): Promise<Pick<ShareOptions, "turns" | "assets"> & { chatKey: string }> {
  const places = placesOf(chat, surroundings);
  const turns = await shareTurns(chat.turns, withoutUploads(chat, surroundings));
  return {
    chatKey: deviceShareChatKey(chat.id),
    turns: await mapInSteps(turns, ({ id, turn, messages: [first], messages }) => ({
      id,
      label: textStart(
        first ? publicShareText(first.text, places) : agentOf(chat, turn),
        longestLabel,
      ),
      secret: messages.some(({ text }) => hasShareSecret(text)),
    })),
    assets: turns.flatMap(({ assets }) =>
      assets.map(({ id, turnId, source, name, mime, interactive }) => ({
        id,
        turnId,
        source,
        name: stripPrivateSharePaths(name, places),
        mime,
        interactive,
      })),
    ),
  };
}

/** Gathers what the user has chosen of a chat, in the form in which everybody may see it. */
export async function prepareLocalSharePayload(
  chat: ChatRecord,
  given: ShareSettings,
  surroundings: ShareSurroundings,
): Promise<SharePayload> {
  const { data: settings } = shareSettingsSchema.safeParse(given);
  if (!settings) throw new Error("Invalid share settings.");
  const { turnIds, assetIds: _assetIds, redact = false, kind, ...access } = settings;
  const places = placesOf(chat, surroundings);
  const rules = { places, placesInCode: placesOf(chat, surroundings, true), redact };
  const { clean } = cleaningBy(rules);

  const files = withoutUploads(chat, surroundings);
  const ids = turnIds && new Set(turnIds);
  const asked = chat.turns.filter((turn, index) => ids?.has(turnIdOf(turn, index)) ?? true);
  const show = await resolveSharedSources(asked.slice(0, mostTurns));
  const turns = await shareTurns(chat.turns, files, { ids, show });
  const isChosen = turns.length > 0 && turns.length <= mostTurns;
  if (!isChosen || (ids && ids.size !== turns.length)) {
    throw new Error("Select at least one valid turn.");
  }
  const assets = chosenAssets(turns, settings);
  const [artifact] = kind === "a" ? assets : [];
  const picked = new Set(assets.map(({ id }) => id));
  const publicTurns = await mapInSteps(turns, (turn) => {
    const shown = publicTurn({ chat, turn, files, picked, clean, show });
    return artifact ? withoutHistory(shown, artifact) : shown;
  });
  if (Buffer.byteLength(JSON.stringify(publicTurns)) > MAX_TRANSCRIPT_BYTES) {
    throw new Error("The selected transcript exceeds the share limit.");
  }
  // A page that is shared by itself brings what it needs; in a conversation the user has chosen each file.
  const inPages = artifact ? turns.flatMap((turn) => turn.assets) : assets;
  return {
    chatKey: deviceShareChatKey(chat.id),
    // It may tell of a message that stays here, and nobody was asked about its secrets.
    title: publicShareText(artifact?.name ?? titleOf(chat, turns), places) || "Untitled chat",
    createdAt: validTime(chat.createdAt) ?? new Date().toISOString(),
    kind,
    ...(settings.redact !== undefined && { redact }),
    ...access,
    turns: publicTurns,
    assets: await publicAssets(assets, inPages, rules),
  };
}

function chosenAssets(
  turns: readonly ShareTurn[],
  { kind, assetIds }: ShareSettings,
): readonly ShareAsset[] {
  const possible = turns.flatMap(({ assets }) => assets);
  const made = possible.filter(({ source }) => source === "generated");
  const picked = new Set(assetIds ?? made.map(({ id }) => id));
  const assets = possible.filter(({ id }) => picked.has(id));
  if (picked.size > mostAssets || assets.length !== picked.size) {
    throw new Error("Select valid shareable files.");
  }
  if (kind === "a" && assets.length !== 1) throw new Error("Select one artifact to share.");
  return assets;
}

/** What the program has named after the first message would tell of it, where that stays here. */
function titleOf({ title, automaticTitle, turns: all }: ChatRecord, [first]: readonly ShareTurn[]) {
  if (!automaticTitle || !first || first.turn.id === all[0]?.id) return title;
  return cleanConversationTitle(first.messages[0]?.text ?? "");
}

/** Who shares one file shows nothing of what was said about it. */
function withoutHistory({ sources: _sources, ...turn }: PublicTurn, { itemId }: ShareAsset) {
  const isWork = ({ id, type }: PublicShareItem) => id === itemId && !type.endsWith("Message");
  return { ...turn, messages: [], items: turn.items.filter(isWork) };
}

/**
 * Agents name the files that they were given. That makes none of them their work: only who picks such a file as an
 * attachment shares it.
 */
function withoutUploads(chat: ChatRecord, access: ShareAccess): ShareAccess {
  const attachments = chat.turns
    .flatMap(({ items }) => items)
    .flatMap((item) => (item.type === "userMessage" ? recordsIn(item.attachments) : []));
  const uploads = new Set(
    attachments.filter(({ reference }) => !reference).map(({ path }) => realPathOf(textOf(path))),
  );
  return {
    isAvailable: access.isAvailable,
    resolveFile(path) {
      const file = access.resolveFile(path);
      return file && uploads.has(file) ? undefined : file;
    },
  };
}

interface PublicTurnOptions {
  chat: ChatRecord;
  turn: ShareTurn;
  files: ShareAccess;
  picked: ReadonlySet<string>;
  clean: (text: string) => string;
  show: ShowText;
}

function publicTurn({ chat, turn: shared, files, picked, clean, show }: PublicTurnOptions) {
  const { id, turn, items, messages, assets } = shared;
  const shareAddresses = new Map<string, string>();
  const byPath = new Map<string, string>();
  for (const asset of assets.filter((asset) => picked.has(asset.id))) {
    const address = `/share-assets/${asset.id}/${encodeURIComponent(clean(asset.name))}`;
    shareAddresses.set(`item:${asset.itemId}`, address);
    if (!asset.path) continue;
    shareAddresses.set(asset.path, address);
    byPath.set(asset.path, address);
  }
  for (const written of byPath.size > 0 ? messages.flatMap(({ text }) => linkTargets(text)) : []) {
    const address = byPath.get(namedFile(files, written)?.path ?? "");
    if (address) shareAddresses.set(written, address);
  }
  const showText = sourceTextForTurn(items);
  const sources = collectTurnSources(items, (text) => show(text, showText));
  const { startedAt, completedAt, model = "", effort = chat.effort } = turn;
  const end = validTime(completedAt);
  return {
    id,
    status: turn.status,
    agent: agentOf(chat, turn),
    model: (model || chat.model || usualModel).slice(0, 128),
    effort: effortSchema.safeParse(effort).data ?? "high",
    startedAt: validTime(startedAt) ?? chat.createdAt,
    ...(end && { completedAt: end }),
    messages: messages.map((message) => ({
      ...message,
      text: clean(withShareAddresses(message.text, shareAddresses)),
    })),
    items: publicShareItems(items, shareAddresses, (text) => clean(show(text, showText))),
    ...(sources.length > 0 && {
      sources: sources.map(({ url, title }) => ({
        url: clean(url),
        ...(title && { title: clean(title) }),
      })),
    }),
  };
}

const agentOf = (
  chat: ChatRecord,
  { agent = chat.agent }: { agent?: string | undefined },
): string => agentIdSchema.safeParse(canonicalAgentId(agent ?? "")).data ?? "zundra";

const validTime = (time: unknown): string | undefined =>
  typeof time === "string" && !Number.isNaN(Date.parse(time)) ? time : undefined;

async function publicAssets(
  assets: readonly ShareAsset[],
  inPages: readonly ShareAsset[],
  rules: CleaningRules,
): Promise<PublicAsset[]> {
  const { clean } = cleaningBy(rules);
  let total = 0;
  const shared: PublicAsset[] = [];
  for (const asset of assets) {
    const bytes = await cleanShareFile(asset.mime, await asset.read(), rules);
    total += bytes.length;
    if (bytes.length === 0 || bytes.length > MAX_ASSET_BYTES || total > MAX_TOTAL_ASSET_BYTES) {
      throw new Error("Selected files exceed the share size limit.");
    }
    const frame = asset.interactive && (await framedPage(asset, bytes, inPages, rules));
    const { id, turnId, itemId, source, name, mime, interactive } = asset;
    shared.push({
      id,
      turnId,
      itemId,
      source,
      name: clean(name),
      mime,
      interactive,
      contentBase64: bytes.toString("base64"),
      ...(frame && { frameContentBase64: Buffer.from(frame).toString("base64") }),
    });
  }
  return shared;
}
