import { EventEmitter } from "node:events";
import {
  batchToolResult,
  requiredLists,
  validateToolOutput,
} from "@zundra/gateway/tools/arguments";
import { isRecord } from "@zundra/protocol/values";
import type { TurnOwner } from "./turn-artifacts.ts";
import type { BatchItem, ToolRequest } from "./tool-request.ts";

type Fields = Record<string, unknown>;

/** What is known of a call now, beside the fields of the tool's own answer. */
export interface ToolEvent extends TurnOwner, Fields {
  requestId: string;
  tool: string;
  argumentKey?: string;
}

export interface ToolProgressEvent extends ToolEvent {
  message: string;
}

interface ToolEvents {
  /** A call's answer. Each call has one. */
  result: [ToolEvent];
  /** What a call has found so far. */
  preview: [ToolEvent];
  progress: [ToolProgressEvent];
}

/** Tells what tools do while they work, and what they answered. */
export class ToolNews extends EventEmitter<ToolEvents> {
  publishResult(request: ToolRequest, fields: Fields): void {
    const { lease, tool, item, spending } = request;
    const definition = lease.catalog.find(({ name }) => name === tool);
    if (definition) validateToolOutput(definition, fields);
    request.isPublished = true;
    if (item) {
      this.#updateItem(request, finishedItem(itemOf(request), fields));
      return;
    }
    this.emit("result", { ...identityOf(request), ...fields, ...spending.fields });
  }

  publishPreview(request: ToolRequest, fields: Fields): void {
    if (request.item) {
      this.#updateItem(request, { ...itemOf(request), ...fields, status: "inProgress" });
    } else {
      this.emit("preview", { ...identityOf(request), ...fields });
    }
  }

  progress(request: ToolRequest, message: string): void {
    if (request.item) this.publishPreview(request, { progressNote: message });
    else this.emit("progress", { ...identityOf(request), message });
  }

  /** All items of a batch as they stand. */
  publishBatch(parent: ToolRequest): void {
    this.emit("preview", { ...identityOf(parent), ...batchRecord(parent) });
  }

  #updateItem({ item }: ToolRequest, payload: BatchItem): void {
    if (!item) return;
    item.parent.batch?.items.set(item.id, payload);
    this.publishBatch(item.parent);
  }
}

function identityOf({ id, tool, lease, argumentKey }: ToolRequest): ToolEvent {
  const { chatId, turnId } = lease.owner;
  return { chatId, turnId, requestId: id, tool, ...(argumentKey && { argumentKey }) };
}

const itemOf = ({ item }: ToolRequest): BatchItem =>
  (item && item.parent.batch?.items.get(item.id)) ?? { status: "pending" };

/** The answer of a batch, as it would be now. */
export function batchRecord({ batch, lease }: ToolRequest): Fields {
  const items = [...(batch?.items ?? [])].map(([id, payload]) => ({ id, payload }));
  return {
    ...batchToolResult(items, lease.billingLabel),
    ...(batch?.grouping !== undefined && { grouping: batch.grouping }),
  };
}

const outputLists = ["sources", "items", "images", "otherImages", "videos", "tracks", "places"];

/** An item with its answer. One that failed keeps what it had found before. */
function finishedItem(before: BatchItem, fields: Fields): BatchItem {
  const { arguments: args, execution } = before;
  const times = isRecord(execution) ? execution : {};
  const { error } = fields;
  const kept: Fields = error === undefined ? {} : before;
  const lists = outputLists.filter((name) => isEmptyList(fields[name]) && kept[name] !== undefined);
  const { progressNote: _note, ...found }: Fields = {
    ...kept,
    ...fields,
    ...Object.fromEntries(lists.map((name) => [name, kept[name]])),
  };
  return {
    ...found,
    arguments: args,
    status: itemStatus(fields),
    execution: { ...times, completedAt: new Date().toISOString() },
  };
}

const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0;

function itemStatus({ error, partialFailure }: Fields): string {
  if (isRecord(error) && error.code === "cancelled") return "interrupted";
  if (error !== undefined) return "failed";
  return partialFailure === true ? "partial" : "completed";
}

/** The lists that each answer of the call's tool has, still empty. */
export function emptyLists({ lease, tool }: Pick<ToolRequest, "lease" | "tool">): Fields {
  const definition = lease.catalog.find(({ name }) => name === tool);
  return Object.fromEntries(requiredLists(definition?.outputSchema).map((name) => [name, []]));
}

/** What a failure has of its own, with the lists that it must have, and who was paid for it. */
export function failedPayload(request: ToolRequest, structuredContent: Fields): Fields {
  const billing = request.lease.billingLabel;
  return {
    ...emptyLists(request),
    ...(request.provider === "gemini" && { source: "gemini", billing }),
    ...structuredContent,
  };
}
