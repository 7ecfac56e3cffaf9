import { randomBytes, scryptSync } from "node:crypto";
import type { ShareOptions, ShareRecord } from "@zundra/protocol/records/shares";
import { sessionTurn } from "@zundra/protocol/session";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import {
  publicShareItems,
  publicShareText,
  stripPrivateSharePaths,
} from "@zundra/protocol/sharing";
import { localShareChoices } from "../../../../main/workbench/chats/sharing/share-payload.ts";
import { testSettings } from "@zundra/protocol/settings";
import * as z from "zod/mini";
import type { Account } from "../accounts/account.ts";
import type { Chat } from "../chats/chat.ts";
import { Refusal } from "../transport/refusal.ts";
import type { ShareChoice, SharePayload } from "./share-routes.ts";

const sessionTurns = z.array(sessionTurn);
const MiB = 1024 * 1024;

/** A public link, with everything that it shows. */
export interface Share {
  owner: Account;
  record: ShareRecord;
  /** The chat that it was made from: one of the cloud, or the key of one that lives on a device. */
  chat: string;
  /** As it came, so that tests can search it for what should have stayed private. */
  content: unknown;
  /** Opens a protected link; whoever has typed the password gets it. */
  ticket: string;
  passwordHash?: string | undefined;
}

/** The links of an account. Everybody who has one finds it. */
export class Shares {
  readonly #account: Account;

  constructor(account: Account) {
    this.#account = account;
  }

  of(chat: string): ShareRecord[] {
    const all = [...this.#account.world.shares.values()];
    const own = all.filter((share) => share.owner === this.#account && share.chat === chat);
    return own.map(({ record }) => record);
  }

  async options(chat: Chat): Promise<ShareOptions> {
    const { chat: about, turns: told } = chat.document;
    const { turns, assets } = await localShareChoices(
      { ...about, turns: told } as unknown as ChatRecord,
      { home: "", isAvailable: () => false, resolveFile: () => undefined },
    );
    const uploads = told.flatMap(({ id: turnId, items: [said] }) =>
      ((said?.attachments ?? []) as { id: string; name: string }[]).map(({ id, name }) => {
        const mime = name.endsWith(".html") ? "text/html" : "application/octet-stream";
        const interactive = mime === "text/html";
        return { id, turnId, source: "uploaded" as const, name, mime, interactive };
      }),
    );
    return { turns, assets: [...uploads, ...assets], shares: this.of(chat.id) };
  }

  async publishChat(chat: Chat, choice: ShareChoice, id?: string): Promise<ShareRecord> {
    const { turns, assets } = await this.options(chat);
    const { turnIds = turns.map((turn) => turn.id), assetIds = [], redact } = choice;
    const chosen = turns.filter((turn) => turnIds.includes(turn.id));
    if (!redact && chosen.some(({ secret }) => secret)) {
      throw new Refusal(409, "share_secret_review_required");
    }
    if (choice.kind === "a" && assetIds.length !== 1) throw new Refusal(400, "choose_one_artifact");
    const clean = redact ? publicShareText : stripPrivateSharePaths;
    const shown = chat.document.turns.filter((turn) => turnIds.includes(turn.id));
    const files = assets.filter(({ id }) => assetIds.includes(id));
    const isFile = choice.kind === "a";
    const content = {
      title: isFile ? files[0]?.name : clean(chat.title),
      turns: shown.map((turn) => {
        const items = publicShareItems(turn.items, new Map(), (text) => clean(text));
        return { ...turn, items: isFile ? [] : items };
      }),
      assets: files,
    };
    return this.#publish(chat.id, choice, content, id);
  }

  /** Of a chat that lives on a device, which sends all that is to be public. */
  publishPayload(payload: SharePayload, id?: string): ShareRecord {
    const { chatKey, turns, assets, title, createdAt, ...choice } = payload;
    const sizes = assets.map(({ contentBase64 }) => Buffer.from(contentBase64, "base64").length);
    const isTooLarge =
      Math.max(0, ...sizes) > 16 * MiB || sizes.reduce((a, b) => a + b, 0) > 48 * MiB;
    if (isTooLarge) throw new Refusal(413, "share_asset_limit");
    if (JSON.stringify(turns).length > 4 * MiB)
      throw new Refusal(413, "share_transcript_too_large");
    return this.#publish(chatKey, choice, { title, createdAt, turns, assets }, id);
  }

  revoke(id: string): void {
    const { shares } = this.#account.world;
    if (shares.get(id)?.owner === this.#account) shares.delete(id);
  }

  /** Goes on with somebody's chat in one of one's own. */
  fork(id: string, ticket: string): { chatId: string } {
    const share = this.#account.world.shares.get(id);
    const { expiresAt, allowFork } = share?.record ?? {};
    const isOver = expiresAt && expiresAt <= this.#account.time.now();
    if (!share || isOver) throw new Refusal(404, "share_not_found");
    const isClosed = share.passwordHash !== undefined && ticket !== share.ticket;
    if (!allowFork || isClosed) throw new Refusal(403, "share_fork_forbidden");
    const { title, turns } = share.content as { title: string; turns: unknown };
    const { data: told = [] } = sessionTurns.safeParse(turns);
    return { chatId: this.#account.chats.add({ title, turns: told }).id };
  }

  #publish(chat: string, choice: ShareChoice, content: unknown, id?: string): ShareRecord {
    const { shares } = this.#account.world;
    const known = id ? shares.get(id) : undefined;
    if (id && known?.owner !== this.#account) throw new Refusal(404, "share_not_found");
    const { generation = 0 } = known?.record ?? {};
    const { expectedGeneration = generation, password, removePassword } = choice;
    if (expectedGeneration !== generation) throw new Refusal(409, "share_generation_changed");
    const kept = removePassword ? undefined : known?.passwordHash;
    const passwordHash = password ? hashOf(password) : kept;
    const { id: shareId = randomBytes(16).toString("hex") } = known?.record ?? {};
    const { kind, allowFork = false, expiresAt = null, turnIds = [], assetIds = [] } = choice;
    const record: ShareRecord = {
      id: shareId,
      kind,
      url: `https://${testSettings.web.appHost}/share/${kind}/${shareId}`,
      views: known?.record.views ?? 0,
      protected: passwordHash !== undefined,
      allowFork,
      expiresAt,
      turnIds,
      assetIds,
      generation: generation + 1,
    };
    const ticket = crypto.randomUUID();
    shares.set(shareId, { owner: this.#account, record, chat, content, ticket, passwordHash });
    return record;
  }
}

/** Nobody can read a password here, and none is ever answered. */
function hashOf(password: string): string {
  const salt = randomBytes(16);
  return `${salt.toString("hex")}:${scryptSync(password, salt, 32).toString("hex")}`;
}
