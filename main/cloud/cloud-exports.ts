import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { ExportOptions } from "../workbench/chats/conversation-export.ts";
import {
  loadCloudConversationExport,
  writeCloudConversationExport,
} from "./conversation-export.ts";
import type { CloudChat } from "./files/cloud-chat.ts";

export interface CloudExportsOptions {
  /** A chat of the account that is signed in. */
  chatOf: (chatId: string) => CloudChat;
  /** The bytes of an attachment that only this device has. */
  readLocal: (chat: CloudChat, attachment: ChatAttachment) => Promise<Uint8Array>;
}

/** The exports of cloud chats that are being written. They end with the program. */
export class CloudExports {
  readonly #options: CloudExportsOptions;
  readonly #running = new Set<Promise<unknown>>();
  #end = new AbortController();

  constructor(options: CloudExportsOptions) {
    this.#options = options;
  }

  load(chatId: string): Promise<ChatRecord> {
    return loadCloudConversationExport(this.#options.chatOf(chatId));
  }

  async write(
    record: ChatRecord,
    target: string,
    options: ExportOptions,
  ): Promise<{ path: string; attachments: number }> {
    const { chatOf, readLocal } = this.#options;
    const chat = chatOf(record.id);
    if (this.#end.signal.aborted) this.#end = new AbortController();
    const writing = writeCloudConversationExport(chat, {
      record,
      target,
      options,
      readLocal: (attachment) => readLocal(chat, attachment),
      signal: this.#end.signal,
    });
    this.#running.add(writing);
    try {
      return await writing;
    } finally {
      this.#running.delete(writing);
    }
  }

  async stop(): Promise<void> {
    this.#end.abort();
    await Promise.allSettled(this.#running);
  }
}
