import type {
  DeviceEnrollment,
  GoogleUsageRecord,
  LinkedTextRequest,
} from "@zundra/protocol/records/google-account";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";

export type HostGoogleAccount = NonNullable<WorkspaceApi["googleAccount"]>;

const place = "/v1/workspace/google-subscription";
/** In milliseconds. */
const usageLife = 15 * 60_000;

export type SubscriptionStep = "" | "/begin" | "/pair" | "/poll" | "/finish" | "/cancel";

export const askSubscription = (
  { client }: CloudAccount,
  step: SubscriptionStep,
  method: string,
  body?: unknown,
): Promise<unknown> => client.request(place + step, method, body);

export const isFresh = ({ checkedAt, quotas }: GoogleUsageRecord, now = Date.now()): boolean =>
  now - Date.parse(checkedAt) <= usageLife &&
  quotas.every(({ resetAt = "" }) => !(Date.parse(resetAt) <= now));

/**
 * Makes this computer the one whose Google subscription pays for work of the cloud: it asks for requests, answers
 * them here, and tells what is left. Only one device of an account does so.
 */
export class SubscriptionDevice {
  readonly #context: Pick<FacadeContext, "signedIn" | "deviceId" | "host">;
  readonly #google: HostGoogleAccount;
  #enrolling: Promise<DeviceEnrollment | undefined> | undefined;
  #isPolling = false;
  #isDisposed = false;
  #usage: GoogleUsageRecord | undefined;
  #toldAt = "";

  constructor(
    context: Pick<FacadeContext, "signedIn" | "deviceId" | "host">,
    google: HostGoogleAccount,
  ) {
    this.#context = context;
    this.#google = google;
  }

  dispose(): void {
    this.#isDisposed = true;
  }

  /** True when the cloud doesn't know it yet. */
  keepUsage(usage: GoogleUsageRecord | undefined): boolean {
    if (!usage || !isFresh(usage) || usage.checkedAt <= this.#toldAt) return false;
    this.#usage = usage;
    return true;
  }

  forgetUsage(): void {
    this.#usage = undefined;
    this.#toldAt = "";
  }

  stored({ uid }: CloudAccount): Promise<DeviceEnrollment | undefined> {
    const stored = this.#google.relayCredential?.(uid) ?? Promise.resolve(null);
    return stored.then(
      (enrollment) => enrollment ?? undefined,
      () => undefined,
    );
  }

  isOwn(enrollment: DeviceEnrollment | undefined): enrollment is DeviceEnrollment {
    return enrollment?.device === this.#context.deviceId;
  }

  /** Nothing where another device serves already, unless `force` takes its place. */
  async enrol(email: string | undefined, force = false): Promise<DeviceEnrollment | undefined> {
    if (this.#enrolling && !force) return this.#enrolling;
    await this.#enrolling?.catch(() => undefined);
    const enrolling = this.#enrol(email, force);
    this.#enrolling = enrolling;
    try {
      return await enrolling;
    } finally {
      if (this.#enrolling === enrolling) this.#enrolling = undefined;
    }
  }

  async #enrol(email: string | undefined, force: boolean): Promise<DeviceEnrollment | undefined> {
    const { signedIn, deviceId } = this.#context;
    const from = signedIn();
    if (!from || !email || !this.#google.relayCredential) return undefined;
    const state = await askSubscription(from, "", "GET");
    const { connected, online, deviceId: serving } = isRecord(state) ? state : {};
    const isServed = connected === true && online === true && serving && serving !== deviceId;
    if (!this.#isGood(from) || (isServed && !force)) return undefined;
    const known = await this.stored(from);
    if (this.isOwn(known) && known.email === email && serving === deviceId) return known;
    const begun = await askSubscription(from, "/begin", "POST", {});
    const code = isRecord(begun) ? textOf(begun.pairCode) : "";
    return code && this.#isGood(from) ? this.pair(from, { code, email, force }) : undefined;
  }

  /** With the code that the service has given, here or on another device. */
  async pair(
    from: CloudAccount,
    { code, email, force }: { code: string; email: string; force: boolean },
  ): Promise<DeviceEnrollment | undefined> {
    const { host, deviceId: device } = this.#context;
    const status = await host.localBridge?.status?.().catch(() => undefined);
    const answer = await askSubscription(from, "/pair", "POST", {
      ...(status?.deviceName && { deviceName: status.deviceName }),
      code: code.trim().toLowerCase(),
      device,
      email,
      ...(force && { force }),
    });
    const proof = isRecord(answer) ? textOf(answer.proof) : "";
    if (!proof || !this.#isGood(from)) return undefined;
    const enrollment = { proof, device, email };
    await this.#google.relayCredential?.(from.uid, enrollment);
    return enrollment;
  }

  /** Answers what the cloud asks, if it asks. Never fails: the next time comes soon. */
  async poll(): Promise<void> {
    const from = this.#context.signedIn();
    const { relayCredential, linkedText } = this.#google;
    if (!from || !relayCredential || !linkedText || this.#isPolling || this.#isDisposed) return;
    this.#isPolling = true;
    try {
      const enrollment = await this.#ownEnrollment(from);
      if (enrollment && this.#isGood(from)) await this.#serve(from, enrollment);
    } catch {
      // Nobody waits for it.
    } finally {
      this.#isPolling = false;
    }
  }

  async #ownEnrollment(from: CloudAccount): Promise<DeviceEnrollment | undefined> {
    const known = await this.stored(from);
    if (this.isOwn(known)) return known;
    const { connected, email } = (await this.#google.refresh?.()) ?? {};
    return connected && this.#isGood(from) ? this.enrol(email) : undefined;
  }

  async #serve(from: CloudAccount, enrollment: DeviceEnrollment): Promise<void> {
    const { proof, device, email } = enrollment;
    const who = { proof, device, email };
    const usage = this.#usage && isFresh(this.#usage) ? this.#usage : undefined;
    const isNews = usage !== undefined && usage.checkedAt > this.#toldAt;
    const polling = askSubscription(from, "/poll", "POST", { ...who, ...(isNews && { usage }) });
    const work = await polling.catch(async (error: unknown) => {
      // Another device serves now, or the user has ended it elsewhere.
      const isOver = [403, 409].includes(Number((error as { status?: unknown }).status));
      if (isOver) await this.#google.relayCredential?.(from.uid, null);
      throw error;
    });
    if (isNews) this.#toldAt = usage.checkedAt;
    const { id, request } = isRecord(work) ? work : {};
    if (typeof id !== "string" || !request || !this.#isGood(from)) return;
    const answer = await this.#answer(from, request as LinkedTextRequest, email);
    if (this.#isGood(from))
      await askSubscription(from, "/finish", "POST", { ...who, id, ...answer });
  }

  async #answer({ uid }: CloudAccount, request: LinkedTextRequest, email: string) {
    try {
      return { text: await this.#google.linkedText?.(uid, request, email) };
    } catch (error) {
      return { error: (error as Error).message };
    }
  }

  #isGood(from: CloudAccount): boolean {
    return from.isCurrent() && !this.#isDisposed;
  }
}
