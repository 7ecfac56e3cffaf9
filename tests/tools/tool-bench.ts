import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { onTestFinished } from "vitest";
import { answerDynamicCall } from "../../main/workbench/tools/dynamic-calls.ts";
import {
  type GatewayFunctions,
  gatewayFunctions,
} from "../../main/workbench/tools/gateway-functions.ts";
import type {
  ToolLeaseOwner,
  ToolServiceOptions,
} from "../../main/workbench/tools/service/service-options.ts";
import { ToolService } from "../../main/workbench/tools/service/tool-service.ts";
import type { ToolEvent } from "../../main/workbench/tools/tool-news.ts";
import { TurnResults } from "../../main/workbench/tools/turn-results.ts";
import { startGeminiDouble } from "../doubles/gemini-api.ts";
import { type WebPage, webDouble } from "../doubles/web-double.ts";

export interface ToolBenchOptions extends Partial<ToolServiceOptions> {
  pages?: Record<string, WebPage>;
  owner?: Partial<ToolLeaseOwner>;
  /** In place of some of the functions that ask Google and the web. */
  functions?: Partial<GatewayFunctions>;
}

/** The tool service with one turn, on doubles of Gemini and the web. */
export async function toolBench({ pages = {}, owner, functions, ...more }: ToolBenchOptions = {}) {
  const gemini = await startGeminiDouble();
  const root = mkdtempSync(join(tmpdir(), "zundra-tools-"));
  const service = new ToolService({
    root,
    gateway: { ...gatewayFunctions(webDouble(pages)), ...functions },
    bridge: { command: process.execPath, args: [] },
    getKey: () => gemini.key,
    getGeminiBaseUrl: () => gemini.url,
    getCapabilities: () => ({ urlContext: true }),
    ...more,
  });
  const told: [phase: string, event: ToolEvent][] = [];
  const turn: TurnRecord = {
    id: "turn",
    status: "inProgress",
    startedAt: "2026-12-24T09:00:00.000Z",
    items: [],
  };
  const results = new TurnResults(turn);
  for (const phase of ["progress", "preview", "result"] as const) {
    service.news.on(phase, (event: ToolEvent) => {
      told.push([phase, structuredClone(event)]);
      results.record(event, phase);
    });
  }
  const beginTurn = (turnId = turn.id) =>
    service.beginTurn({
      chatId: "chat",
      turnId,
      validateReference: (path) => path,
      ...owner,
    });
  const lease = await beginTurn();
  onTestFinished(async () => {
    await service.stop();
    await gemini.close();
    rmSync(root, { recursive: true, force: true });
  });

  let count = 0;
  return {
    gemini,
    root,
    service,
    lease,
    told,
    beginTurn,
    /** Writes a file that the chat may read. */
    file: (name: string, content: string | Uint8Array) => {
      const path = join(root, name);
      writeFileSync(path, content);
      return path;
    },
    call: (tool: string, args: unknown, signal?: AbortSignal) =>
      lease.call(tool, args, `call-${(count += 1)}`, signal),
    /** The item that a turn would have of the call, once it is over. */
    async item(tool: string, args: Record<string, unknown>): Promise<TurnItem> {
      const callId = `call-${(count += 1)}`;
      const item = {
        id: callId,
        type: "dynamicToolCall",
        namespace: "zundra_tools",
        tool,
        arguments: args,
        status: "inProgress",
      };
      turn.items.push(item);
      const equipped = { chat: {} as ChatRecord, turn, lease, results, searchOwner: "" };
      const call = { chatId: "chat", turnId: turn.id, callId, tool, arguments: args };
      const { success, ...answer } = await answerDynamicCall(equipped, call, () =>
        Promise.resolve(undefined),
      );
      return Object.assign(item, { status: success ? "completed" : "failed", success, ...answer });
    },
  };
}

export type ToolBench = Awaited<ReturnType<typeof toolBench>>;
