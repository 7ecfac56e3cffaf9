import type { ComputerHandover, ComputerWindow } from "@zundra/protocol/records/computer";
import type * as z from "zod";
import type { GroundVisualTarget } from "../workbench/tools/service/service-options.ts";
import { isBlockedComputerApp } from "./blocked-apps.ts";
import { type ComputerAction, computerToolSchemas } from "./computer-tools.ts";
import type { DesktopControl } from "./desktop-control.ts";
import type { DesktopPermissions } from "./desktop-permissions.ts";
import { Handovers } from "./handovers.ts";
import { type Look, readLook, readWindows } from "./helper-answers.ts";

export interface ComputerUseOptions {
  desktop: DesktopControl;
  isEnabled: () => boolean;
  /** Applications that the user has blocked; the usual ones where nothing was set. */
  blockedApps: () => readonly string[] | undefined;
  permissions: Pick<DesktopPermissions, "status" | "request">;
  /** Brings a step before the user, and tells when nobody is asked any more. */
  onHandover: (handover: ComputerHandover) => void;
}

/** For whom a tool is called. */
export interface ComputerCall {
  chatId: string;
  turnId: string;
  /** Finds what is described in a picture; missing where nobody pays for that. */
  ground?: GroundVisualTarget | undefined;
}

export interface ComputerAnswer {
  status: string;
  [more: string]: unknown;
}

type Arguments<Name extends keyof typeof computerToolSchemas> = z.infer<
  (typeof computerToolSchemas)[Name]
>;

/** What the user is to do in an application. */
interface Step {
  reason: string;
  summary: string;
  windowId?: number | undefined;
  appName?: string | undefined;
  title?: string | undefined;
}

/**
 * Lets agents see and use windows of other applications: never those that hold secrets, others only after the
 * user's yes. Passwords are the user's own business, and so is the mouse as soon as they touch it.
 */
export class ComputerUse {
  readonly #options: ComputerUseOptions;
  readonly #handovers: Handovers;
  /** Applications that the user lets a chat use, until the program ends. */
  readonly #allowed = new Set<string>();

  constructor(options: ComputerUseOptions) {
    this.#options = options;
    this.#handovers = new Handovers(options.onHandover);
  }

  get waitingHandoverCount(): number {
    return this.#handovers.count;
  }

  /** Steps of a chat that still wait, for a page that has just opened it. */
  readonly waitingIn = (chatId: string): ComputerHandover[] => this.#handovers.of(chatId);

  async call(
    call: ComputerCall,
    name: string,
    args: unknown,
    signal: AbortSignal,
  ): Promise<ComputerAnswer> {
    if (!this.#options.isEnabled()) {
      return {
        status: "permission_denied",
        reason: "permission_required",
        message: "Computer Use is turned off. Enable it in Settings -> Computer Use first.",
      };
    }
    switch (name) {
      case "computer_windows":
        return this.#list(computerToolSchemas[name].parse(args), signal);
      case "computer_snapshot":
        return this.#look(call, computerToolSchemas[name].parse(args), signal);
      case "computer_act":
        return this.#act(call, computerToolSchemas[name].parse(args), signal);
      case "computer_handover":
        return this.#leave(call, computerToolSchemas[name].parse(args), signal);
      default:
        return { status: "unsupported", message: `Unsupported computer tool: ${name}` };
    }
  }

  /** Without those that agents may not see. The front one comes first. */
  async listWindows(includeMinimized = false, signal?: AbortSignal): Promise<ComputerWindow[]> {
    const { desktop } = this.#options;
    const more = includeMinimized ? ["--include-minimized"] : [];
    const windows = readWindows(await desktop.ask(["windows", ...more], undefined, signal));
    return windows.filter((window) => !this.#isBlocked(window));
  }

  /** False when the step is not done yet, or nobody waits for it. */
  async resolveHandover(chatId: string, id: string, decision: unknown): Promise<boolean> {
    const waiting = this.#handovers.of(chatId).find((handover) => handover.id === id);
    if (!waiting || (decision !== "continue" && decision !== "cancel")) return false;
    if (decision === "continue" && !(await this.#isDone(waiting))) return false;
    return this.#handovers.decide(id, decision);
  }

  endTurn(chatId: string, turnId: string): void {
    this.#handovers.endTurn(chatId, turnId);
  }

  async #list(
    { includeMinimized }: Arguments<"computer_windows">,
    signal: AbortSignal,
  ): Promise<ComputerAnswer> {
    const windows = await this.listWindows(includeMinimized, signal);
    const lines = windows.map(({ windowId, appName, title, bounds, focused }) => {
      const size = `(${bounds.width}x${bounds.height})`;
      const mark = focused ? " [focused]" : "";
      return `windowId=${windowId} app="${appName}" title="${title}" ${size}${mark}`;
    });
    return { status: "ready", windows, snapshot: lines.join("\n") };
  }

  async #look(
    call: ComputerCall,
    args: Arguments<"computer_snapshot">,
    signal: AbortSignal,
  ): Promise<ComputerAnswer> {
    const { windowId, appName, includeScreenshot } = args;
    const windows = await this.listWindows(false, signal);
    const name = appName?.toLowerCase() ?? "";
    const window = windows.find((open) =>
      windowId === undefined
        ? open.appName.toLowerCase().includes(name)
        : open.windowId === windowId,
    );
    if (!window) {
      return {
        status: "blocked",
        reason: "blocked_application",
        message:
          "Target desktop window is either not open or protected by the Computer Use blocklist.",
      };
    }
    if (!this.#isAllowed(call, window)) {
      const refusal = await this.#askForApp(call, window, signal);
      return refusal ?? this.call(call, "computer_snapshot", args, signal);
    }
    const look = await this.#withPermission(call, window, signal, () =>
      this.#snapshot(window.windowId, includeScreenshot, signal),
    );
    if (!isLook(look)) return look.refusal;
    if (look.status === "handover_required") {
      return this.#handOver(
        call,
        stepOf(window, look, {
          reason: "password_field",
          message: `Please complete the protected prompt in ${window.appName} before continuing.`,
        }),
        signal,
      );
    }
    return this.#tell(window, look);
  }

  async #act(
    call: ComputerCall,
    args: Arguments<"computer_act">,
    signal: AbortSignal,
  ): Promise<ComputerAnswer> {
    const { windowId, includeScreenshot = false } = args;
    const windows = await this.listWindows(false, signal);
    const window = windows.find((open) => open.windowId === windowId);
    if (!window) {
      return {
        status: "blocked",
        windowId,
        reason: "blocked_application",
        message:
          "Target desktop window is no longer visible or is protected by the Computer Use blocklist.",
      };
    }
    if (!this.#isAllowed(call, window)) {
      const refusal = await this.#askForApp(call, window, signal);
      return refusal ?? this.call(call, "computer_act", args, signal);
    }
    const placed = await this.#placeTargets(call, window, args.actions, signal);
    if ("unplaced" in placed) return placed.unplaced;
    const { actions } = placed;
    const look = await this.#withPermission(call, window, signal, async () => {
      const order = { actions, includeScreenshot };
      const { desktop } = this.#options;
      return readLook(await desktop.ask(["act", String(windowId)], order, signal));
    });
    if (!isLook(look)) return look.refusal;
    if (look.status === "handover_required") {
      // What was left to do isn't done afterwards: the agent sees the window first.
      return this.#handOver(
        call,
        stepOf(window, look, {
          reason: "user_takeover",
          message: `Desktop automation paused in ${window.appName}. Confirm when ready to continue.`,
        }),
        signal,
      );
    }
    const { completedActions = actions.length } = look;
    return { ...this.#tell(window, look), completedActions };
  }

  /** A window may show secrets by now that it didn't before, such as another page of the system's settings. */
  #tell(window: ComputerWindow, look: Look): ComputerAnswer {
    if (!this.#isBlocked({ ...window, title: look.title ?? window.title })) {
      return answerOf(window, look);
    }
    const message = "What this window shows now is protected by the Computer Use blocklist.";
    return { status: "blocked", windowId: window.windowId, reason: "blocked_application", message };
  }

  #isBlocked({ appName, bundleId = "", title }: ComputerWindow): boolean {
    return isBlockedComputerApp({ appName, bundleId, title }, this.#options.blockedApps());
  }

  /** Finds what the agent has only described. Nothing is guessed: without a point nothing is done. */
  async #placeTargets(
    { ground }: ComputerCall,
    window: ComputerWindow,
    actions: readonly ComputerAction[],
    signal: AbortSignal,
  ): Promise<{ actions: ComputerAction[] } | { unplaced: ComputerAnswer }> {
    let look: Look | undefined;
    const placed: ComputerAction[] = [];
    for (const action of actions) {
      const { target, ref, x, y } = action;
      if (!target || ref || (x !== undefined && y !== undefined)) {
        placed.push(action);
        continue;
      }
      look ??= await this.#snapshot(window.windowId, true, signal);
      const picture = look.screenshot?.data;
      const point = picture && (await ground?.(picture, target, signal));
      if (!point) {
        const message = `Visual target "${target}" requires explicit normalized (x, y) coordinates (0..1000) or an @e element ref. Inspect the attached window screenshot and snapshot, then call computer_act with exact (x, y) coordinates.`;
        const { snapshot, screenshot } = look;
        const seen = { status: "ready", snapshot, screenshot, message };
        return { unplaced: { ...answerOf(window, seen), completedActions: 0 } };
      }
      placed.push({ ...action, ...point });
    }
    return { actions: placed };
  }

  async #snapshot(windowId: number, withPicture = false, signal?: AbortSignal): Promise<Look> {
    const more = withPicture ? ["--screenshot"] : [];
    const args = ["snapshot", String(windowId), ...more];
    return readLook(await this.#options.desktop.ask(args, undefined, signal));
  }

  /** Where the system doesn't let the program in, the user is led to its settings, and it is tried once more. */
  async #withPermission(
    call: ComputerCall,
    { windowId, appName, title }: ComputerWindow,
    signal: AbortSignal,
    work: () => Promise<Look>,
  ): Promise<Look | { refusal: ComputerAnswer }> {
    const look = await work();
    if (look.status !== "permission_denied" || this.#options.desktop.platform !== "darwin") {
      return look;
    }
    await this.#options.permissions.request("accessibility").catch(() => undefined);
    const step = {
      windowId,
      appName,
      title,
      reason: "permission_required",
      summary:
        "Turn on Zundra in System Settings → Privacy & Security → Accessibility, then continue.",
    };
    const refusal = await this.#askUser(call, step, signal);
    return refusal ? { refusal } : work();
  }

  #isAllowed(call: ComputerCall, window: ComputerWindow): boolean {
    return this.#allowed.has(allowanceOf(call, window));
  }

  /** Nothing once the user has said yes. */
  async #askForApp(
    call: ComputerCall,
    window: ComputerWindow,
    signal: AbortSignal,
  ): Promise<ComputerAnswer | undefined> {
    const { windowId, appName, title } = window;
    const step = {
      windowId,
      appName,
      title,
      reason: "application_approval",
      summary: `The agent asks to see and use ${appName} in this chat.`,
    };
    const refusal = await this.#askUser(call, step, signal);
    if (refusal) return refusal;
    this.#allowed.add(allowanceOf(call, window));
    // Several calls may have asked at once.
    for (const other of this.#handovers.of(call.chatId)) {
      const isSame = other.reason === step.reason && other.appName === appName;
      if (isSame) this.#handovers.decide(other.id, "continue");
    }
    return undefined;
  }

  /** The user is told which application it is, whatever the agent calls it. */
  async #leave(
    call: ComputerCall,
    step: Arguments<"computer_handover">,
    signal: AbortSignal,
  ): Promise<ComputerAnswer> {
    const windows = await this.listWindows(false, signal).catch(() => []);
    const window = windows.find(({ windowId }) => windowId === step.windowId);
    return this.#handOver(call, { ...step, ...(window && { appName: window.appName }) }, signal);
  }

  async #handOver(call: ComputerCall, step: Step, signal: AbortSignal): Promise<ComputerAnswer> {
    const { windowId, appName, title } = step;
    if (windowId !== undefined && step.reason !== "permission_required") {
      const { desktop } = this.#options;
      await desktop.ask(["focus", String(windowId)], undefined, signal).catch(() => undefined);
    }
    const refusal = await this.#askUser(call, step, signal);
    if (refusal) return refusal;
    if (windowId !== undefined) {
      const args = { windowId, includeScreenshot: true };
      return this.call(call, "computer_snapshot", args, signal);
    }
    return { status: "ready", appName, title, message: "User completed the desktop step." };
  }

  /** Waits for the user; nothing once they want to go on. */
  async #askUser(
    { chatId, turnId }: ComputerCall,
    step: Step,
    signal: AbortSignal,
  ): Promise<ComputerAnswer | undefined> {
    const { windowId, appName, title, reason, summary } = step;
    const place = {
      ...(windowId !== undefined && { windowId }),
      ...(appName && { appName }),
      ...(title && { title }),
    };
    const question = { chatId, turnId, ...place, reason, summary };
    const { id, decision } = await this.#handovers.ask(question, signal);
    if (decision === "continue") return undefined;
    const message = "Desktop handover was canceled by the user.";
    return { status: "canceled", ...place, reason, handoverId: id, message };
  }

  /** Whether the user has really done what they were asked for, as far as anybody can tell. */
  async #isDone({ reason, windowId }: ComputerHandover): Promise<boolean> {
    if (reason === "permission_required" && this.#options.desktop.platform === "darwin") {
      return (await this.#options.permissions.status()).accessibility === "granted";
    }
    if (reason !== "password_field" || windowId === undefined) return true;
    const look = await this.#snapshot(windowId).catch(() => undefined);
    return look?.status !== "handover_required" || look.reason !== "password_field";
  }
}

const isLook = (look: Look | { refusal: ComputerAnswer }): look is Look => !("refusal" in look);

const allowanceOf = ({ chatId }: ComputerCall, { bundleId, appName }: ComputerWindow) =>
  JSON.stringify([chatId, bundleId || appName]);

const stepOf = (
  { windowId, appName, title }: ComputerWindow,
  look: Look,
  usual: { reason: string; message: string },
): Step => ({
  windowId,
  appName,
  title,
  reason: look.reason ?? usual.reason,
  summary: look.message ?? usual.message,
});

function answerOf(window: ComputerWindow, look: Look): ComputerAnswer {
  const { status, snapshot, screenshot, message } = look;
  return {
    status,
    windowId: window.windowId,
    appName: look.appName ?? window.appName,
    title: look.title ?? window.title,
    bounds: look.bounds ?? window.bounds,
    snapshot,
    ...(screenshot && { screenshot }),
    ...(message !== undefined && { message }),
  };
}
