import type { DesktopShell } from "@zundra/shell/desktop-shell";
import type { Billing } from "../billing/billing.ts";
import { inBackground } from "../in-background.ts";
import type { OpenWindows } from "../open-windows.ts";
import { DeviceEnrollments } from "../page-api/device-enrollment.ts";
import {
  googleAccountOperations,
  type GoogleAccountServices,
} from "../page-api/google-account-operations.ts";
import { GoogleSignIn } from "../page-api/google-sign-in.ts";
import type { ProgramLife } from "../program-life.ts";
import type { RunningService } from "../shut-down/shutdown-services.ts";
import { resolveZundraTerminalHelper } from "../workbench/engine/terminal/terminal-helper.ts";
import { ZundraTerminalRuntime } from "../workbench/engine/terminal/terminal-runtime.ts";
import type { ZundraGoogleAccount } from "../workbench/google/account/google-account.ts";
import { AccountUsage } from "../workbench/google/usage/account-usage.ts";
import { endInOrder, type EndsOfWork } from "./ends-of-work.ts";
import type { openWorkbench } from "./workbench.ts";

export interface GoogleAccountStart {
  shell: Pick<DesktopShell, "application">;
  home: string;
  life: ProgramLife;
  windows: OpenWindows;
  work: Pick<ReturnType<typeof openWorkbench>, "workbench" | "engine" | "googleAccount">;
  billing: Pick<Billing, "resolveActiveBillingSource">;
  ends: EndsOfWork;
  /** Ends the turns that the cloud has started here and the account pays for. */
  stopCloudTurns: () => Promise<void>;
  /** Looks again whether the agent that chats run on is there. */
  verifyRuntime: () => Promise<unknown>;
}

/** Lets the user connect the Google account whose AI plan can pay, and see what is left of it. */
export function openGoogleAccount(options: GoogleAccountStart) {
  const account = options.work.googleAccount;
  if (!account) {
    return {
      readState: async () => ({ connected: false }),
      hasTerminals: () => false,
      services: [],
      operations: [googleAccountOperations(undefined)],
    };
  }
  return openConnected(options, account);
}

function openConnected(options: GoogleAccountStart, account: ZundraGoogleAccount) {
  const { shell, home, life, windows, work, billing, ends } = options;
  const { workbench, engine } = work;
  const { packaged, resourcesFolder } = shell.application;
  const terminal = new ZundraTerminalRuntime({
    root: home,
    engine: engine.host,
    helper: () => resolveZundraTerminalHelper({ isDevelopment: !packaged, resourcesFolder }),
    paying: engine.paying,
  });
  const usage = new AccountUsage({ account, terminal, engine: engine.host });
  const hasEngine = async () => (await engine.host.resolve()) !== undefined;
  const signIn = new GoogleSignIn({
    windows,
    account,
    hasEngine,
    async prepareEngine(signal) {
      await engine.prepare(signal);
      await options.verifyRuntime();
    },
  });
  workbench.events.on("event", (event) => {
    if (event.type === "runtime-preparation" && event.agent === "zundra") {
      signIn.hearPreparation(event);
    }
  });
  account.on("changed", (googleSubscription) => {
    const billingSource = billing.resolveActiveBillingSource(googleSubscription.connected);
    const event = { type: "account-updated", googleSubscription, billingSource } as const;
    workbench.events.emit("event", event);
  });
  // What is on disk is known at once, and proved by the engine when it has time.
  inBackground(account.readSettingsState().then(() => account.inspect()));

  const endAll = async () => {
    await usage.stop();
    await terminal.stopAll();
  };
  ends.add({ key: () => terminal.stopApi(), account: endAll, signOut: endAll });
  const given: GoogleAccountServices = {
    account,
    signIn,
    usage,
    enrollments: new DeviceEnrollments(home),
    hasEngine,
    disconnect: () =>
      life.serialize(async () => {
        account.pauseAdmission();
        await endInOrder([
          // Work may be waiting for a sign-in that takes as long as the user does.
          () => account.stop(),
          () => usage.stop(),
          () => workbench.ending.stopSubscription(),
          options.stopCloudTurns,
          () => terminal.stopGoogleAccount(),
          () => account.disconnect(),
        ]);
      }),
  };
  const services: RunningService[] = [{ stop: () => account.stop() }, { stop: endAll }];
  return {
    readState: () => account.readSettingsState(),
    hasTerminals: () => terminal.running,
    services,
    operations: [googleAccountOperations(given)],
  };
}
