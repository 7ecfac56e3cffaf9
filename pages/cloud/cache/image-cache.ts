/** Small pictures of an account's chats, kept on this computer. Never fails: it just has nothing. */
export declare class ImageCache {
  /** Pictures are fetched from hosts with this ending alone. */
  constructor(uid: string, blobHostSuffix: string);
  get(chatId: string, reference: string): Promise<string | undefined>;
  put(chatId: string, reference: string, dataUrl: string): Promise<void>;
  /** Keeps a picture, or fetches it from its signed address. */
  warm(chatId: string, reference: string, value: string): Promise<void>;
  close(): void;
}
