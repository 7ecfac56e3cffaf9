import * as z from "zod/mini";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import type { ServiceTime } from "../transport/service-time.ts";

const onlineForMs = 90_000;
const codeLifeMs = 10 * 60_000;

interface Pairing {
  device: string;
  email: string;
  proof: string;
  usage?: unknown;
  polledAt: number;
}

/** The device that answers with the user's own subscription at Google. */
export class Subscription {
  #code = { pairCode: "", expiresAt: 0 };
  #pairing: Pairing | undefined;
  /** Questions for the device; a test adds them, and finds the answers below. */
  readonly requests: { id: string; request: unknown }[] = [];
  readonly answers = new Map<string, { text?: string; error?: string }>();
  readonly #time: ServiceTime;
  readonly #changed: () => void;

  constructor(time: ServiceTime, changed: () => void) {
    this.#time = time;
    this.#changed = changed;
  }

  get isPaired(): boolean {
    return this.#pairing !== undefined;
  }

  get isOnline(): boolean {
    return this.#pairing !== undefined && this.#time.now() - this.#pairing.polledAt <= onlineForMs;
  }

  get state(): object {
    const { device: deviceId = null, usage } = this.#pairing ?? {};
    return { connected: this.isPaired, online: this.isOnline, deviceId, usage };
  }

  begin(): object {
    const pairCode = crypto.randomUUID().slice(0, 8);
    this.#code = { pairCode, expiresAt: this.#time.now() + codeLifeMs };
    return this.#code;
  }

  pair({ code, device, email, force }: z.infer<typeof pairing>): { proof: string } {
    const isGood = code === this.#code.pairCode && this.#time.now() < this.#code.expiresAt;
    if (!isGood) throw new Refusal(403, "pair_code_invalid");
    const isServed = this.isOnline && this.#pairing?.device !== device;
    if (isServed && !force) throw new Refusal(409, "pair_device_active");
    const bytes = crypto.getRandomValues(new Uint8Array(32));
    const proof = Buffer.from(bytes).toString("base64url");
    this.#code = { pairCode: "", expiresAt: 0 };
    this.#pairing = { device, email, proof, polledAt: this.#time.now() };
    this.#changed();
    return { proof };
  }

  poll(given: z.infer<typeof polling>): object {
    const pairing = this.#check(given);
    Object.assign(pairing, { polledAt: this.#time.now(), usage: given.usage ?? pairing.usage });
    return this.requests.find(({ id }) => !this.answers.has(id)) ?? {};
  }

  finish(given: z.infer<typeof ending>): object {
    this.#check(given);
    const { id, text, error } = given;
    this.answers.set(id, { ...(text && { text }), ...(error && { error }) });
    return {};
  }

  end(): object {
    this.#pairing = undefined;
    this.#changed();
    return {};
  }

  #check({ proof, device }: { proof: string; device: string }): Pairing {
    if (this.#pairing?.proof !== proof) throw new Refusal(403, "pair_proof_invalid");
    if (this.#pairing.device !== device) throw new Refusal(409, "pair_device_changed");
    return this.#pairing;
  }
}

const text = z.optional(z.nullable(z.string()));
const pairing = z.strictObject({
  code: z.string(),
  device: z.string(),
  email: z.string(),
  deviceName: z.optional(z.string()),
  force: z.optional(z.boolean()),
});
const who = {
  proof: z.string().check(z.regex(/^[\w-]{43}$/)),
  device: z.string(),
  email: z.string(),
};
const polling = z.strictObject({ ...who, usage: z.optional(z.unknown()) });
const ending = z.strictObject({ ...who, id: z.string(), text, error: text });

const nothing = z.optional(z.strictObject({}));

const place = "/v1/workspace/google-subscription";
export const subscriptionRoutes = [
  route(`GET ${place}`, {}, ({ account }) => account.subscription.state),
  route(`DELETE ${place}`, { body: z.optional(z.strictObject(who)) }, ({ account }) =>
    account.subscription.end(),
  ),
  route(`POST ${place}/begin`, { body: nothing }, ({ account }) => account.subscription.begin()),
  route(`POST ${place}/pair`, { body: pairing }, ({ account, body }) =>
    account.subscription.pair(body),
  ),
  route(`POST ${place}/poll`, { body: polling }, ({ account, body }) =>
    account.subscription.poll(body),
  ),
  route(`POST ${place}/finish`, { body: ending }, ({ account, body }) =>
    account.subscription.finish(body),
  ),
  route(`POST ${place}/cancel`, { body: nothing }, () => ({})),
];
