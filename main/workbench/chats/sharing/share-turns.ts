import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import {
  changedFiles,
  collectShareArtifactReferences,
  isShareableWork,
  MAX_ASSET_BYTES,
} from "@zundra/protocol/sharing";
import { activityText } from "@zundra/protocol/turn-text";
import { isRecord, textOf } from "@zundra/protocol/values";
import { sha256 } from "@zundra/system/sha256";
import { mapInSteps } from "@zundra/system/steps";
import { sourceTextForTurn } from "../source-references.ts";
import {
  attachedFile,
  namedFile,
  readShareFile,
  type ShareAccess,
  type ShareFile,
} from "./share-files.ts";

/** A file of a chat that can be shared. */
export interface ShareAsset {
  id: string;
  turnId: string;
  itemId: string;
  /** By the user, or made in the turn. */
  source: "uploaded" | "generated";
  name: string;
  mime: string;
  /** A web page. */
  interactive: boolean;
  /** On the disk; what stands in the transcript itself has none. */
  path?: string;
  /** Fails with a sentence for the user once the file isn't what it was. */
  read: () => Promise<Buffer>;
}

export interface ShareMessage {
  type: "userMessage" | "agentMessage";
  text: string;
  itemId: string;
  phase?: string;
  commentaryKind?: string;
}

/** A turn that can be shared. */
export interface ShareTurn {
  id: string;
  turn: TurnRecord;
  /** Each with an id. */
  items: readonly TurnItem[];
  messages: ShareMessage[];
  assets: ShareAsset[];
}

export type ShowText = (text: string, showText: (text: string) => string) => string;

const finished: readonly string[] = ["completed", "interrupted", "failed"];

export const turnIdOf = ({ id }: TurnRecord, index: number): string => id || `turn-${index}`;

interface ShareTurnsOptions {
  /** Only these turns. */
  ids?: ReadonlySet<string> | undefined;
  /** Gives the texts their last form. */
  show?: ShowText;
}

/** The finished turns in which something was said or made. */
export async function shareTurns(
  turns: ChatRecord["turns"],
  access: ShareAccess,
  { ids, show = (text, showText) => showText(text) }: ShareTurnsOptions = {},
): Promise<ShareTurn[]> {
  // The chat may go on meanwhile.
  const found = await mapInSteps([...turns.entries()], ([index, turn]) => {
    const id = turnIdOf(turn, index);
    if (!finished.includes(turn.status) || ids?.has(id) === false) return undefined;
    const items = turn.items.map((item, place) =>
      item.id ? item : { ...item, id: `item-${index}-${place}` },
    );
    const collected = new TurnCollector(id, items, access, show).collect();
    return collected && { id, turn, items, ...collected };
  });
  return found.filter((turn) => turn !== undefined);
}

const dataImage = /^data:image\/(png|jpeg|webp);base64,([\w+/=\s]+)$/;

class TurnCollector {
  readonly #turnId: string;
  readonly #items: readonly TurnItem[];
  readonly #access: ShareAccess;
  readonly #show: (text: string) => string;
  readonly #assets = new Map<string, ShareAsset>();
  /** The paths of files that the turn made, each once. */
  readonly #taken = new Set<string>();

  constructor(turnId: string, items: readonly TurnItem[], access: ShareAccess, show: ShowText) {
    const showText = sourceTextForTurn(items);
    this.#turnId = turnId;
    this.#items = items;
    this.#access = access;
    this.#show = (text) => show(text, showText);
  }

  collect(): Pick<ShareTurn, "messages" | "assets"> | undefined {
    const messages: ShareMessage[] = [];
    for (const item of this.#items) {
      const { id: itemId, type, phase } = item;
      if (type === "userMessage" || type === "agentMessage") {
        const visible = activityText(item);
        const text = type === "agentMessage" ? this.#show(visible) : visible;
        const { commentaryKind } = item as { commentaryKind?: unknown };
        if (text) {
          messages.push({
            type,
            text,
            itemId,
            ...(typeof phase === "string" && { phase }),
            ...(typeof commentaryKind === "string" && { commentaryKind }),
          });
        }
        if (type === "userMessage") this.#addAttachments(item);
        else this.#addFences(itemId, text);
      } else if (type === "generatedImage" || type === "imageGeneration") {
        this.#addImage(item);
      } else if (type === "fileChange" && isShareableWork(item)) {
        for (const path of changedFiles(item)) this.#addFile(itemId, path);
      }
    }
    const accept = (path: string) => namedFile(this.#access, path) !== undefined;
    for (const { path, itemId } of collectShareArtifactReferences(this.#items, accept)) {
      this.#addFile(itemId, path);
    }
    const assets = [...this.#assets.values()];
    return messages.length + assets.length > 0 ? { messages, assets } : undefined;
  }

  #addAttachments({ id, attachments = [] }: TurnItem): void {
    for (const attachment of Array.isArray(attachments) ? attachments : []) {
      const isComplete = isRecord(attachment) && textOf(attachment.path) && textOf(attachment.name);
      const file = isComplete ? attachedFile(this.#access, attachment) : undefined;
      if (!file) continue;
      this.#add(id, attachment.id || attachment.path, {
        ...this.#onDisk(file, () => this.#access.isAvailable(attachment)),
        source: "uploaded",
      });
    }
  }

  #addFences(itemId: string, text: string): void {
    for (const [index, { kind, body }] of fencedArtifacts(text).entries()) {
      const size = Buffer.byteLength(body);
      if (size === 0 || size > MAX_ASSET_BYTES) continue;
      const number = index + 1;
      const [extension, mime] = fenceTypes[kind];
      this.#add(itemId, `fence-${number}`, {
        name: `Artifact ${number}.${extension}`,
        mime,
        read: async () => Buffer.from(body),
      });
    }
  }

  #addImage(item: TurnItem): void {
    const { id, path, result, status = "completed" } = item;
    if (status !== "completed") return;
    const { dataUrl, imageDataUrl, imagePath } = item as Record<string, unknown>;
    const written = textOf(path ?? imagePath ?? (isRecord(result) ? result.path : undefined));
    const [, type, data] = dataImage.exec(textOf(dataUrl ?? imageDataUrl)) ?? [];
    if (!type || !data) {
      this.#addFile(id, written, "image");
      return;
    }
    // The file has the same picture.
    const file = namedFile(this.#access, written);
    if (file) this.#taken.add(file.path);
    const decode = () => Buffer.from(data, "base64");
    const { length } = decode();
    if (length === 0 || length > MAX_ASSET_BYTES) return;
    this.#add(id, "image", {
      name: `Image.${type}`,
      mime: `image/${type}`,
      read: async () => decode(),
    });
  }

  #addFile(itemId: string, written: string, kind: "file" | "image" = "file"): void {
    const file = namedFile(this.#access, written);
    if (!file || this.#taken.has(file.path)) return;
    if (kind === "image" && !file.mime.startsWith("image/")) return;
    this.#taken.add(file.path);
    const isAllowed = () => this.#access.resolveFile(file.path) === file.path;
    this.#add(itemId, `${kind}-${written}`, this.#onDisk(file, isAllowed));
  }

  #onDisk({ path, name, mime }: ShareFile, isAllowed: () => boolean) {
    return { path, name, mime, read: () => readShareFile(path, isAllowed) };
  }

  #add(
    itemId: string,
    key: string,
    asset: Pick<ShareAsset, "name" | "mime" | "read" | "path"> & Partial<ShareAsset>,
  ): void {
    const turnId = this.#turnId;
    const id = sha256(JSON.stringify([turnId, itemId, key])).slice(0, 32);
    if (this.#assets.has(id)) return;
    const interactive = asset.mime === "text/html";
    this.#assets.set(id, { source: "generated", ...asset, id, turnId, itemId, interactive });
  }
}

const fenceTypes = {
  html: ["html", "text/html"],
  svg: ["svg", "image/svg+xml"],
  mermaid: ["mmd", "text/plain"],
} as const;

/** The pages and drawings that stand as code in an answer. */
function fencedArtifacts(text: string): { kind: keyof typeof fenceTypes; body: string }[] {
  const found: { kind: keyof typeof fenceTypes; body: string }[] = [];
  let open: { kind: keyof typeof fenceTypes; start: number } | undefined;
  for (const { 0: line, 1: named, index } of text.matchAll(
    /^```(html|svg|mermaid)?[ \t]*\r?$/gim,
  )) {
    const kind = named?.toLowerCase() as keyof typeof fenceTypes | undefined;
    if (open && !kind) {
      found.push({ kind: open.kind, body: text.slice(open.start, index) });
      open = undefined;
    } else if (!open && kind) {
      open = { kind, start: index + line.length + 1 };
    }
  }
  return found;
}
