import { randomUUID } from "node:crypto";
import { copyFile, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { TurnItem } from "@zundra/protocol/records/turn";
import type { HelperMode } from "../engine/engine-options.ts";
import { forgetHomes, privateHomePath } from "../engine/home/private-files.ts";
import type { HookEvent } from "../engine/home/records.ts";
import { turnBeside } from "../engine/turn-beside.ts";
import { HeardTurn, refuseRequest, type TurnEnd } from "./heard-turn.ts";
import { type MadeImage, newestImage } from "./made-images.ts";
import type { SubscriptionAccess } from "./subscription-access.ts";

/** A file for the agent: its content, or where that lies. */
export interface HelperFile {
  name: string;
  bytes?: Uint8Array;
  sourcePath?: string;
}

export interface HelperTurn {
  /** May be made for the folder in which the agent works. */
  prompt: string | ((folder: string) => string | Promise<string>);
  model?: string | undefined;
  effort?: string | undefined;
  /** Nobody else may pay. */
  expectedAccountId?: string | undefined;
  files?: readonly HelperFile[];
  /** Without them the agent has no tools. */
  tools?: HelperMode | undefined;
  /** A model or level that isn't there is replaced by what comes near it. */
  takesNearestModel?: boolean;
  /** The turn is over as soon as it has made a picture. */
  makesImage?: boolean;
}

export interface HelperOutcome {
  text: string;
  model: string;
  usage?: Record<string, unknown> | undefined;
  calls: TurnItem[];
  status: TurnEnd["status"];
  error?: string | undefined;
  image?: MadeImage | undefined;
}

export const helperModel = "gemini-4-hydrogen";
const helperEffort = "low";
const mark = "subtool-";

/** Removes what a killed program has left of such turns. None may be under way. */
export const forgetHelperTurns = (home: string): Promise<void> =>
  forgetHomes(home, (id) => id.startsWith(mark));

/** Has the engine do one thing in an empty folder, on the user's Google account. Nothing of it stays. */
export async function runHelperTurn(
  access: SubscriptionAccess,
  turn: HelperTurn,
  signal: AbortSignal,
): Promise<HelperOutcome> {
  const place = await access.prepare(signal, turn.expectedAccountId);
  const { accountId: googleAccountId, program, home } = place;
  const chatId = `${mark}${randomUUID()}`;
  const cwd = await realpath(await mkdtemp(join(tmpdir(), "zundra-subtool-")));
  const ownHome = privateHomePath(home, {
    version: program.version,
    chatId,
    cwd,
    googleAccountId,
  });
  let image: MadeImage | undefined;
  const onPostToolUse = ({ tool, failed, conversationId }: HookEvent) => {
    if (!turn.makesImage || image || failed || tool !== "generate_image") return;
    image = newestImage(ownHome, conversationId);
    // The engine first hears that its call is over.
    if (image) setImmediate(cancel);
  };
  const engine = access.engine(place, {
    nativeTools: [],
    ...turn.tools,
    takesNearestModel: turn.takesNearestModel ?? false,
    onPostToolUse,
  });
  const cancel = () => void engine.cancel(chatId).catch(() => undefined);
  const heard = new HeardTurn();
  engine.onEvent((event) => {
    heard.hear(event);
    refuseRequest(engine, event);
  });
  signal.addEventListener("abort", cancel, { once: true });
  try {
    const attachments = await placeFiles(cwd, turn.files ?? []);
    const prompt = typeof turn.prompt === "string" ? turn.prompt : await turn.prompt(cwd);
    signal.throwIfAborted();
    const model = turn.model || helperModel;
    const effort = turn.effort || helperEffort;
    const toolsDisabled = !turn.tools;
    await engine.send(
      turnBeside({
        chatId,
        cwd,
        model,
        effort,
        prompt,
        googleAccountId,
        attachments,
        toolsDisabled,
      }),
    );
    const { status, error, usage, model: used = model } = await heard.ended;
    await engine.stop();
    signal.throwIfAborted();
    if (turn.makesImage) image ??= newestImage(ownHome);
    heard.recoverResults(ownHome);
    return {
      text: heard.text,
      model: used,
      usage,
      calls: [...heard.calls.values()],
      status,
      error,
      image,
    };
  } catch (error) {
    // Whoever has cancelled it hears that, and not what came of it.
    signal.throwIfAborted();
    throw error;
  } finally {
    signal.removeEventListener("abort", cancel);
    await engine.stop().catch(() => undefined);
    await forgetHomes(home, (id) => id === chatId);
    await rm(cwd, { recursive: true, force: true });
  }
}

/** Puts the files where the agent works. Their names there begin with their numbers. */
export async function placeFiles(
  folder: string,
  files: readonly HelperFile[],
): Promise<ChatAttachment[]> {
  const placed = files.map(async ({ name, bytes, sourcePath }, index) => {
    const id = placedName(name, index);
    const path = join(folder, id);
    if (bytes) await writeFile(path, bytes, { mode: 0o600, flag: "wx" });
    else if (sourcePath !== undefined) await copyFile(sourcePath, path);
    return { id, name, path, kind: "file" as const, size: bytes?.length ?? 0 };
  });
  return Promise.all(placed);
}

export const placedName = (name: string, index: number): string => `${index}-${name}`;
