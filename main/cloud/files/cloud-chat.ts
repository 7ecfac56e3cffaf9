import { StorageMode } from "@zundra/protocol/manifest";
import type { BlobOwner } from "@zundra/protocol/signed-addresses";
import * as z from "zod/mini";
import type { AccountToken } from "../account-token.ts";
import type { ForwardWorkspaceRequest } from "../forward-request.ts";

/** A chat in the cloud, and what acts there for its account. */
export interface CloudChat extends BlobOwner {
  chatId: string;
  token: AccountToken;
  forward: ForwardWorkspaceRequest;
}

const placeSchema = z.object({
  chat: z.object({ workspaceId: z.string(), storageMode: z.optional(StorageMode) }),
});

const pathOf = ({ chatId }: CloudChat) => `/v1/sessions/${encodeURIComponent(chatId)}`;

/** Asks the service for something of the chat. Any answer but a plain yes fails. */
export async function askForChat(
  chat: CloudChat,
  place: string,
  body?: unknown,
  refusal = (status: number) => `Workspace attachment request failed (HTTP ${status}).`,
): Promise<unknown> {
  const method = body === undefined ? "GET" : "POST";
  const { status, data } = await chat.forward(
    await chat.token(),
    pathOf(chat) + place,
    method,
    body,
  );
  if (status === 200) return data;
  throw new Error(refusal(status));
}

/** The whole chat; `refusal` is what the user hears when the service doesn't give it. */
export async function readDocument(chat: CloudChat, refusal: string): Promise<unknown> {
  const { status, data } = await chat.forward(await chat.token(), pathOf(chat), "GET");
  if (status !== 200) throw new Error(refusal);
  return data;
}

/** Where the chat's files live. */
export async function readPlace(chat: CloudChat) {
  return placeSchema.parse(await readDocument(chat, "Conversation unavailable")).chat;
}
