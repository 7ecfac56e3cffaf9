import { googleUsageRecordSchema } from "@zundra/protocol/records/google-account";
import { isRecord } from "@zundra/protocol/values";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import {
  askSubscription,
  type HostGoogleAccount,
  SubscriptionDevice,
  type SubscriptionStep,
} from "./subscription-device.ts";

type GoogleAccount = Pick<WorkspaceApi, "googleAccount">;

/** In milliseconds. */
const pollPause = 40_000;

/** The Google subscription that pays: of this computer, or of the user's computer that has one. */
export function googleAccountGroup(context: FacadeContext): GoogleAccount {
  const { googleAccount } = context.host;
  if (!googleAccount) return {};
  const { localSupported } = googleAccount;
  return {
    googleAccount:
      localSupported === false
        ? { localSupported, ...accountElsewhere(context) }
        : accountHere(context, googleAccount),
  };
}

const signedInHere = ({ signedIn }: FacadeContext): CloudAccount => {
  const from = signedIn();
  if (!from) throw new Error("Sign in to Zundra on this desktop.");
  return from;
};

function accountElsewhere({ signedIn, configuration }: FacadeContext): HostGoogleAccount {
  const ask = async (step: SubscriptionStep, method: string, body?: object) => {
    const from = signedIn();
    if (!from) throw new Error("Sign in to your workspace.");
    const answer = await askSubscription(from, step, method, body);
    return isRecord(answer) ? answer : {};
  };
  const read = async () => {
    const { connected, ...state } = await ask("", "GET");
    return { ...state, connected: connected === true };
  };
  return {
    nativeDevice: false,
    connect: async () => ({ connected: false, ...(await ask("/begin", "POST", {})) }),
    refresh: read,
    async usage() {
      const { online, usage } = await ask("", "GET");
      if (online !== true) throw new Error("Open Zundra Desktop to check Google AI usage.");
      const { data } = googleUsageRecordSchema.safeParse(usage);
      if (data) return data;
      throw new Error("Usage has not yet been reported by your connected desktop.");
    },
    async cancel() {
      await ask("/cancel", "POST", {});
    },
    async disconnect() {
      await ask("", "DELETE");
      configuration.invalidate();
      return { connected: false };
    },
  };
}

function accountHere(context: FacadeContext, host: HostGoogleAccount): HostGoogleAccount {
  const { signedIn, configuration, onAccount, onDispose } = context;
  const device = new SubscriptionDevice(context, host);
  const { relayCredential, prewarm, onSetupProgress } = host;
  const poll = () => void device.poll();
  const enrolAndPoll = (email: string | undefined) =>
    device.enrol(email).then(
      () => poll(),
      () => undefined,
    );
  onDispose(() => device.dispose());
  if (relayCredential) {
    const timer = setInterval(poll, pollPause);
    onDispose(() => clearInterval(timer));
    onAccount(({ client }) => {
      client.onChange(({ type }) => {
        if (type === "index") poll();
      });
    });
  }

  /** The account here, once it is certain that the user has one and is still the same. */
  const connectedHere = async (from: CloudAccount, problem: string, mayConnect = false) => {
    let state = await host.refresh?.();
    if (!state?.connected && mayConnect) state = await host.connect?.();
    if (!state?.connected || !state.email || !from.isCurrent()) throw new Error(problem);
    return { state, email: state.email };
  };

  return {
    nativeDevice: relayCredential !== undefined,
    ...(prewarm && { prewarm }),
    ...(onSetupProgress && { onSetupProgress }),
    async connect() {
      const state = await host.connect!();
      if (state.connected && state.email && relayCredential) await enrolAndPoll(state.email);
      return state;
    },
    async refresh() {
      const state = await host.refresh!();
      const from = signedIn();
      if (state.connected) device.keepUsage(state.usage);
      if (!from) return state;
      if (state.connected && state.email && relayCredential) {
        const known = await device.stored(from);
        if (!device.isOwn(known) || known.email !== state.email) void enrolAndPoll(state.email);
      }
      const subscriptionDevice = await askSubscription(from, "", "GET").catch(() => undefined);
      return { ...state, subscriptionDevice };
    },
    async usage(options) {
      const usage = await host.usage!(options);
      if (device.keepUsage(usage)) poll();
      return usage;
    },
    cancel: async () => host.cancel?.(),
    async disconnect() {
      device.forgetUsage();
      const from = signedIn();
      const known = from && (await device.stored(from));
      if (from && known) {
        // What can't be told the service now ends there by itself, since nobody polls any more.
        await askSubscription(from, "", "DELETE", known).catch(() => undefined);
        await relayCredential?.(from.uid, null).catch(() => undefined);
      }
      const state = await host.disconnect!();
      configuration.invalidate();
      return state;
    },
    ...(relayCredential && {
      async useThisDevice() {
        const from = signedInHere(context);
        const problem = "Connect your Google account on this desktop first.";
        const { state, email } = await connectedHere(from, problem);
        if (!(await device.enrol(email, true))) {
          throw new Error("This desktop could not become the subscription device.");
        }
        poll();
        configuration.invalidate();
        return state;
      },
      async pairDevice(code: string) {
        const from = signedInHere(context);
        const problem = "Complete Google sign-in on this desktop.";
        const { state, email } = await connectedHere(from, problem, true);
        await device.pair(from, { code, email, force: true });
        await device.poll();
        return state;
      },
    }),
  };
}
