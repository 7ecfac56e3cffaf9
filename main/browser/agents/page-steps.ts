import { open, realpath } from "node:fs/promises";
import { settlesWithin } from "@zundra/system/limits";
import type { AgentTab } from "./agent-tab.ts";
import type { BrowserResult } from "./browser-result.ts";
import type { PageAction } from "./browser-tools.ts";
import type { Handovers } from "./handovers.ts";
import { act, pointAt, useAt, useOfKeys, type PageToUse } from "./page-actions.ts";
import { isCharacter, type Point } from "./page-input.ts";
import { cleanText, type Send } from "./page-reader.ts";
import type { PageControl } from "./page-references.ts";
import { type ActionRisk, isUsingKey, nameRisk } from "./page-risk.ts";
import { snapshot } from "./page-snapshot.ts";

const downloadsLimitMs = 10_000;

/** Does one after the other, until the page leads elsewhere or its user is needed. */
export async function runActions(
  tab: AgentTab,
  handovers: Handovers,
  actions: readonly PageAction[],
  signal: AbortSignal,
): Promise<BrowserResult> {
  let completedActions = 0;
  /** For what the page began to wait, also when its user was quick to answer. */
  let { handover: asked } = tab;
  const page = {
    send: tab.send,
    run: (script: string) => tab.run(script),
    references: tab.references,
    get hasScreenshot() {
      return tab.hasPicture;
    },
    wait: (milliseconds: number) => tab.wait(milliseconds, signal),
  };
  for (const action of actions) {
    signal.throwIfAborted();
    asked ??= tab.handover;
    if (asked) break;
    const { document } = tab;
    const point = await pointAt(page, action);
    const { risk, names } = await riskOf(page, action, point);
    if (risk && !mayOnce(tab, [action, names])) {
      askFirst(tab, handovers, risk, [action, names]);
      continue;
    }
    tab.approval = undefined;
    // The user's hand may have come between.
    if (tab.handover) continue;
    const isPassword = (await act(page, action, point)) === "password";
    completedActions += 1;
    if (isPassword) {
      handovers.pause(tab, "login_required", "Enter credentials yourself in Canvas.");
      continue;
    }
    await tab.ready(signal);
    const pageRisk = await tab.risk();
    if (pageRisk) handovers.pause(tab, pageRisk, "Complete this step in Canvas.");
    if (tab.document !== document) {
      const seen = await snapshot(tab, handovers, {});
      return {
        ...seen,
        status: seen.handoverId ? "handover_required" : "interrupted",
        completedActions,
        message: "Navigation interrupted the batch. Inspect this new page before continuing.",
      };
    }
  }
  asked ??= tab.handover;
  if (tab.downloads.isRunning) {
    await settlesWithin(tab.downloads.settled(), downloadsLimitMs);
    signal.throwIfAborted();
  }
  return { ...(await snapshot(tab, handovers, {}, asked)), completedActions };
}

/** Files leave the computer only after the user's yes. */
export async function upload(
  tab: AgentTab,
  handovers: Handovers,
  { ref, paths }: { ref: string; paths: readonly string[] },
): Promise<BrowserResult> {
  const { backendNodeId } = tab.references.get(ref);
  const files: string[] = [];
  for (const path of paths) files.push(await readableFile(await tab.scope.validateFile(path)));
  const asked = { upload: files, ref };
  if (mayOnce(tab, asked)) {
    tab.approval = undefined;
    await tab.send("DOM.setFileInputFiles", { files, backendNodeId });
  } else {
    const { hostname: host } = new URL(tab.tab.view.address);
    handovers.pause(tab, "action_approval", `Upload ${files.length} file(s) to ${host}?`);
    tab.approval = approvalOf(tab, asked);
  }
  return snapshot(tab, handovers, {});
}

async function readableFile(path: string): Promise<string> {
  const real = await realpath(path);
  const file = await open(real);
  try {
    if (!(await file.stat()).isFile()) throw new Error("Upload path is not a regular file.");
  } finally {
    await file.close();
  }
  return real;
}

/** What may come of it, and what is written on what it uses now: pages change under the pointer. */
async function riskOf(
  page: PageToUse,
  action: PageAction,
  point: Point | undefined,
): Promise<{ risk?: ActionRisk | undefined; names?: readonly string[] }> {
  if (action.action !== "press" && action.action !== "click") return {};
  const key = action.action === "press" ? action.key : undefined;
  const usesKey = key !== undefined && isUsingKey(key);
  if (!point) {
    if (key === undefined || !(usesKey || isCharacter(key))) return {};
    const { names, isForeign } = await useOfKeys(page);
    // Nobody can tell for sure what it does.
    const risk = usesKey || isForeign ? (nameRisk(names) ?? "action_approval") : undefined;
    return { risk, names };
  }
  const control = action.ref ? page.references.get(action.ref) : undefined;
  const use = await useAt(page, point, control);
  const names = control
    ? [...use.names, control.name, await nameNow(page.send, control)]
    : use.names;
  const isAsked = !control || use.submits || use.isForeign || (usesKey && use.writes);
  return { risk: nameRisk(names) ?? (isAsked ? "action_approval" : undefined), names };
}

async function nameNow(send: Send, { backendNodeId }: PageControl): Promise<string> {
  const { nodes } = await send<{ nodes: { name?: { value?: unknown } }[] }>(
    "Accessibility.getPartialAXTree",
    { backendNodeId, fetchRelatives: false },
  );
  return cleanText(nodes[0]?.name?.value);
}

function askFirst(tab: AgentTab, handovers: Handovers, risk: ActionRisk, asked: unknown): void {
  if (risk === "payment_handover") {
    const summary = "Review and complete payment yourself in Canvas.";
    handovers.pause(tab, risk, summary, { notIn: tab.document });
    return;
  }
  handovers.pause(tab, risk, "Review this final website action before it is submitted.");
  tab.approval = approvalOf(tab, asked);
}

const approvalOf = ({ document, scope }: AgentTab, asked: unknown) => ({
  document,
  action: JSON.stringify(asked),
  turnId: scope.turnId,
});

function mayOnce(tab: AgentTab, asked: unknown): boolean {
  const { approval, document, scope } = tab;
  return (
    approval?.document === document &&
    approval.turnId === scope.turnId &&
    approval.action === JSON.stringify(asked)
  );
}
