import { open, realpath } from "node:fs/promises";
import { settlesWithin } from "@zundra/system/limits";
import type { AgentTab } from "./agent-tab.ts";
import type { BrowserResult } from "./browser-use.ts";
import type { PageAction } from "./browser-tools.ts";
import type { Handovers } from "./handovers.ts";
import { act } from "./page-actions.ts";
import { callOn } from "./page-input.ts";
import { cleanText } from "./page-reader.ts";
import { type ActionRisk, isClick, isUsingKey, nameRisk, submitsScript } from "./page-risk.ts";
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
  for (const action of actions) {
    signal.throwIfAborted();
    if (tab.handover) break;
    const { risk, name } = await riskOf(tab, action);
    if (risk && !mayOnce(tab, [action, name])) {
      askFirst(tab, handovers, risk, [action, name]);
      break;
    }
    tab.approval = undefined;
    // The user's hand may have come between.
    if (tab.handover) break;
    const { document } = tab;
    const page = {
      send: tab.send,
      references: tab.references,
      hasScreenshot: tab.screenshotDocument === document,
      wait: (milliseconds: number) => tab.wait(milliseconds, signal),
    };
    if ((await act(page, action)) === "password") {
      handovers.pause(tab, "login_required", "Enter credentials yourself in Canvas.");
    }
    completedActions += 1;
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
  const { handover } = tab;
  if (tab.downloads.isRunning) {
    await settlesWithin(tab.downloads.settled(), downloadsLimitMs);
    signal.throwIfAborted();
  }
  return { ...(await snapshot(tab, handovers, {}, handover)), completedActions };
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

/** What may come of it, and the name that the control has now: pages change under the pointer. */
async function riskOf(
  tab: AgentTab,
  action: PageAction,
): Promise<{ risk?: ActionRisk | undefined; name?: string }> {
  const usesKey = action.action === "press" && isUsingKey(action.key);
  if (!isClick(action) && !usesKey) return {};
  const ref = "ref" in action ? action.ref : undefined;
  // Without a picture of the page the click fails: nobody needs to be asked.
  const isBlind = !usesKey && tab.screenshotDocument !== tab.document;
  if (!ref) return isBlind ? {} : { risk: "action_approval" };
  const control = tab.references.get(ref);
  const { backendNodeId } = control;
  const { nodes } = await tab.send<{ nodes: { name?: { value?: unknown } }[] }>(
    "Accessibility.getPartialAXTree",
    { backendNodeId, fetchRelatives: false },
  );
  const name = cleanText(nodes[0]?.name?.value);
  const named = nameRisk(name) ?? nameRisk(control.name);
  if (named) return { risk: named, name };
  const submits = await callOn<boolean>(tab.send, control, submitsScript);
  return { risk: submits ? "action_approval" : undefined, name };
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
