import { toBase64 } from "../bytes.ts";
import { answerOf, openDatabase, sha256, transact } from "./database.ts";

interface HeldImage {
  key: string;
  dataUrl: string;
  /** Of the data address, in characters. */
  size: number;
  /** Milliseconds since 1970. */
  accessedAt: number;
}

const maxImages = 100;
const maxCharacters = 64 * 1024 * 1024;
const maxAddress = 8 * 1024 * 1024;
const maxFetched = 6 * 1024 * 1024;
/** An image that was looked at is marked as such at most this often. */
const accessPause = 60_000;
const fetchDelay = 250;

const uuid = String.raw`[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}`;
const attachmentReference = new RegExp(`^zundra-attachment:${uuid}$`, "i");
const artifactReference = /^(?:\.\/)*\.zundra-artifacts\/[^\0]+$/;
const imageAddress = /^data:image\/(?:png|jpeg|gif|webp|avif);base64,[a-z\d+/=\s]*$/i;

/** Small pictures of an account's chats, kept on this computer. Never fails: it just has nothing. */
export class ImageCache {
  readonly #uid: string;
  readonly #blobHostSuffix: string;
  readonly #closing = new AbortController();
  readonly #warming = new Set<string>();
  #opening: Promise<IDBDatabase> | undefined;

  /** Pictures are fetched from hosts with this ending alone. */
  constructor(uid: string, blobHostSuffix: string) {
    this.#uid = uid;
    this.#blobHostSuffix = blobHostSuffix;
  }

  async get(chatId: string, reference: string): Promise<string | undefined> {
    const key = keyOf(chatId, reference);
    if (!key) return undefined;
    const image = await this.#try("readonly", (images) =>
      answerOf<HeldImage | undefined>(images.get(key)),
    );
    if (!image || !imageAddress.test(image.dataUrl)) return undefined;
    if (Date.now() - image.accessedAt > accessPause) {
      const looked = { ...image, accessedAt: Date.now() };
      void this.#try("readwrite", async (images) => void images.put(looked));
    }
    return image.dataUrl;
  }

  async put(chatId: string, reference: string, dataUrl: string): Promise<void> {
    const key = keyOf(chatId, reference);
    if (!key || dataUrl.length > maxAddress || !imageAddress.test(dataUrl)) return;
    await this.#try("readwrite", async (images) => {
      images.put({ key, dataUrl, size: dataUrl.length, accessedAt: Date.now() });
      await forgetOldest(images, key);
    });
  }

  /** Keeps a picture, or fetches it from its signed address. */
  async warm(chatId: string, reference: string, value: string): Promise<void> {
    const key = keyOf(chatId, reference);
    if (!key || this.#closing.signal.aborted) return;
    if (imageAddress.test(value)) await this.put(chatId, reference, value);
    if (!this.#isOwnBlob(value) || this.#warming.has(key)) return;
    this.#warming.add(key);
    try {
      // What the user looks at comes first.
      await new Promise((resolve) => setTimeout(resolve, fetchDelay));
      const dataUrl = await fetchImage(value, this.#closing.signal);
      if (dataUrl) await this.put(chatId, reference, dataUrl);
    } catch {
      // It is fetched again when it is next shown.
    } finally {
      this.#warming.delete(key);
    }
  }

  close(): void {
    this.#closing.abort();
    void this.#opening?.then((database) => database.close()).catch(() => {});
  }

  #isOwnBlob(address: string): boolean {
    if (!URL.canParse(address)) return false;
    const { protocol, username, password, hostname, pathname } = new URL(address);
    return (
      protocol === "https:" &&
      !username &&
      !password &&
      this.#blobHostSuffix !== "" &&
      hostname.endsWith(this.#blobHostSuffix) &&
      pathname.includes(`/tenants/${encodeURIComponent(this.#uid)}/`)
    );
  }

  async #try<Result>(
    mode: "readonly" | "readwrite",
    work: (images: IDBObjectStore) => Promise<Result>,
  ): Promise<Result | undefined> {
    if (this.#closing.signal.aborted) return undefined;
    try {
      this.#opening ??= openImages(this.#uid, () => (this.#opening = undefined));
      return await transact(await this.#opening, {
        stores: ["images"],
        writes: mode === "readwrite",
        work: (transaction) => work(transaction.objectStore("images")),
      });
    } catch {
      return undefined;
    }
  }
}

async function openImages(uid: string, onClose: () => void): Promise<IDBDatabase> {
  const name = `zundra_image_cache_${await sha256(uid)}`;
  const database = await openDatabase(name, 1, (created) => {
    if (created.objectStoreNames.contains("images")) return;
    const images = created.createObjectStore("images", { keyPath: "key" });
    images.createIndex("accessed", "accessedAt");
    images.createIndex("size", "size");
  });
  database.addEventListener("versionchange", onClose);
  return database;
}

function keyOf(chatId: string, reference: string): string | undefined {
  const trimmed = reference.trim();
  const isKept = attachmentReference.test(trimmed) || artifactReference.test(trimmed);
  return isKept ? `${chatId}\0${trimmed}` : undefined;
}

async function forgetOldest(images: IDBObjectStore, newest: string): Promise<void> {
  const sizes = await sizesOf(images);
  let characters = [...sizes.values()].reduce((sum, size) => sum + size, 0);
  for (const key of await answerOf(images.index("accessed").getAllKeys())) {
    if (sizes.size <= maxImages && characters <= maxCharacters) return;
    if (key === newest) continue;
    images.delete(key);
    characters -= sizes.get(key) ?? 0;
    sizes.delete(key);
  }
}

/** From an index, so that no picture is read for it. */
function sizesOf(images: IDBObjectStore): Promise<Map<IDBValidKey, number>> {
  const sizes = new Map<IDBValidKey, number>();
  const reading = images.index("size").openKeyCursor();
  return new Promise((resolve, reject) => {
    reading.addEventListener("error", () => reject(reading.error!));
    reading.addEventListener("success", () => {
      const cursor = reading.result;
      if (cursor) sizes.set(cursor.primaryKey, Number(cursor.key));
      else resolve(sizes);
      cursor?.continue();
    });
  });
}

async function fetchImage(address: string, signal: AbortSignal): Promise<string | undefined> {
  signal.throwIfAborted();
  const answer = await fetch(address, { credentials: "omit", redirect: "error", signal });
  if (!answer.ok || Number(answer.headers.get("content-length")) > maxFetched) {
    await answer.body?.cancel();
    return undefined;
  }
  const bytes = new Uint8Array(await answer.arrayBuffer());
  const type = sniffImageType(bytes, answer.headers.get("content-type") ?? "");
  if (!type || bytes.length === 0 || bytes.length > maxFetched) return undefined;
  return `data:${type};base64,${toBase64(bytes)}`;
}

const imageTypes = new Set(["image/png", "image/jpeg", "image/gif", "image/webp", "image/avif"]);

/** What the bytes are; what the server says counts only where they don't tell. */
export function sniffImageType(bytes: Uint8Array, contentType: string): string | undefined {
  const text = (start: number, end: number) =>
    String.fromCharCode(...bytes.subarray(start, Math.min(end, bytes.length)));
  if (text(0, 4) === "\x89PNG" && bytes.length >= 8) return "image/png";
  if (text(0, 3) === "\xff\xd8\xff") return "image/jpeg";
  if (text(0, 4) === "GIF8" && bytes.length >= 6) return "image/gif";
  if (text(0, 4) === "RIFF" && text(8, 12) === "WEBP") return "image/webp";
  if (text(4, 8) === "ftyp" && /^avi[fs]$/.test(text(8, 12))) return "image/avif";
  const [told = ""] = contentType.toLowerCase().split(";");
  return imageTypes.has(told.trim()) ? told.trim() : undefined;
}
