import { createHash, createHmac, randomBytes } from "node:crypto";
import { falseSignature } from "../transport/luck.ts";
import { Refusal, WrongRequest } from "../transport/refusal.ts";
import type { ServiceTime } from "../transport/service-time.ts";

const lifeSeconds = 900;

export const sha256 = (bytes: Uint8Array, form: "hex" | "base64" = "hex") =>
  createHash("sha256").update(bytes).digest(form);

/** How an object is sent: with these headers as they are. */
export interface Upload {
  url: string;
  headers: { "content-length": string; "x-amz-checksum-sha256": string; "if-none-match": "*" };
  expiresAt: string;
}

/** What an address allows, and for how long. */
interface Right {
  method: string;
  path: string;
  size: number;
  /** SHA-256 in base64. */
  sum: string;
}

/** Bytes by their paths. Whoever has a signed address may use it; there are no accounts here. */
export class BlobStore {
  readonly #objects = new Map<string, Buffer>();
  readonly #secret = randomBytes(32);
  readonly #host: string;
  readonly #time: ServiceTime;

  constructor(hostSuffix: string, time: ServiceTime) {
    this.#host = randomBytes(16).toString("hex") + hostSuffix;
    this.#time = time;
  }

  read(path: string): Buffer | undefined {
    return this.#objects.get(path);
  }

  write(path: string, bytes: Buffer): void {
    this.#objects.set(path, bytes);
  }

  move(from: string, to: string): void {
    const bytes = this.#objects.get(from);
    if (bytes) this.#objects.set(to, bytes);
    this.#objects.delete(from);
  }

  /** Of all that lies below a path. */
  sizeOf(root: string): number {
    const own = [...this.#objects].filter(([path]) => path.startsWith(root));
    return own.reduce((sum, [, bytes]) => sum + bytes.length, 0);
  }

  download(path: string): string {
    return this.#sign({ method: "GET", path, size: 0, sum: "" }).url;
  }

  upload(path: string, size: number, hash: string): Upload {
    const sum = Buffer.from(hash, "hex").toString("base64");
    const headers: Upload["headers"] = {
      "content-length": `${size}`,
      "x-amz-checksum-sha256": sum,
      "if-none-match": "*",
    };
    return { ...this.#sign({ method: "PUT", path, size, sum }), headers };
  }

  /** Fails unless the query of an address allows this, today still. */
  check(right: Right, query: URLSearchParams): void {
    const [date = "", life, signature] = ["Date", "Expires", "Signature"].map(
      (name) => query.get(`X-Amz-${name}`) ?? "",
    );
    if (signature === falseSignature) throw new Refusal(403, "signature");
    if (signature !== this.#signature(right, date) || life !== `${lifeSeconds}`) {
      throw new WrongRequest("nobody has been given this address for this", 403);
    }
    const signedAt = date.replace(/^(....)(..)(..T..)(..)(..Z)$/, "$1-$2-$3:$4:$5");
    if (Date.parse(signedAt) + lifeSeconds * 1000 < this.#time.now()) {
      throw new Refusal(403, "expired");
    }
  }

  #sign(right: Right): { url: string; expiresAt: string } {
    const now = this.#time.now();
    const date = new Date(now).toISOString().replace(/[-:]|\.\d+/g, "");
    const signature = this.#signature(right, date);
    const query = `X-Amz-Date=${date}&X-Amz-Expires=${lifeSeconds}&X-Amz-Signature=${signature}`;
    const expiresAt = new Date(now + lifeSeconds * 1000).toISOString();
    return { url: `https://${this.#host}${right.path}?${query}`, expiresAt };
  }

  #signature({ method, path, size, sum }: Right, date: string): string {
    const signed = [method, path, size, sum, date].join("\n");
    return createHmac("sha256", this.#secret).update(signed).digest("hex");
  }
}
