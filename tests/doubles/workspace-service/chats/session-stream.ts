import { clientMessage, type ClientMessage } from "@zundra/protocol/session";
import type { Account } from "../accounts/account.ts";
import type { Line } from "../transport/line.ts";
import { readStrictly } from "../transport/read-strictly.ts";
import { WrongRequest } from "../transport/refusal.ts";
import type { PageLine } from "./page-lines.ts";

/** Serves a page's socket. `admit` takes a ticket, once, and gives whose it was. */
export function serveSessionStream(
  line: Line,
  admit: (ticket: string) => Account | undefined,
): void {
  const page: PageLine = { line, chats: new Set() };
  let account: Account | undefined;
  line.onMessage((given) => {
    const message = readStrictly(clientMessage, given);
    if (account) hear(account, page, message);
    else if (message.type !== "session.authenticate")
      throw new WrongRequest("the ticket comes first");
    else account = welcome(page, admit(message.ticket));
  });
  line.onClose((code, reason) => {
    if (!account) return;
    account.pages.remove(page);
    if (page.presence) account.devices.look(page.presence.deviceId);
    if (code === 4002) account.world.complain(`A page couldn't use what it was told: ${reason}`);
  });
}

function welcome(page: PageLine, account: Account | undefined): Account | undefined {
  if (!account) {
    page.line.close(4003, "ticket");
    return undefined;
  }
  page.line.uid = account.uid;
  page.line.send({ type: "session.authenticated" });
  account.pages.add(page);
  return account;
}

function hear(account: Account, page: PageLine, message: ClientMessage): void {
  switch (message.type) {
    case "session.authenticate":
      throw new WrongRequest("the socket is open already");
    case "session.subscribe":
      subscribe(account, page, message.chatId, message.afterSeq);
      break;
    case "session.unsubscribe":
      page.chats.delete(message.chatId);
      break;
    case "device.presence":
      page.presence = message.presence;
      account.devices.seen(message.presence);
      account.pages.look();
      break;
    case "attention.dismiss":
      account.pages.tell(message, undefined, page);
  }
}

function subscribe(account: Account, page: PageLine, chatId: string, afterSeq: number): void {
  const chat = account.chats.list.find(chatId);
  const isUnavailable = account.world.luck.draw("request", "session.subscribe") !== undefined;
  if (!chat || isUnavailable) {
    const code = isUnavailable ? "unavailable" : "not_found";
    page.line.send({ type: "session.error", chatId, code });
    return;
  }
  page.chats.add(chatId);
  for (const message of chat.since(afterSeq)) page.line.send(message);
}
