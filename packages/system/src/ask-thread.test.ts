import { expect, test } from "vitest";
import { askThread } from "./ask-thread.ts";

const script = `
const { parentPort } = require("node:worker_threads");
parentPort.once("message", (order) => {
  const full = [];
  if (order === "fill") for (;;) full.push(new Array(1e5).fill(order));
  if (order === "loop") for (;;);
  if (order === "leave") process.exit();
  if (order === "fail") throw new Error("No luck.");
  parentPort.postMessage(order + 1);
});`;

test("a thread answers once, and whatever becomes of it, its caller hears of it", async () => {
  expect(await askThread(script, 1)).toBe(2);
  const limits = { timeoutMs: 5000, memoryMb: 16 };
  await expect(askThread(script, "fail", limits)).rejects.toThrow("No luck.");
  await expect(askThread(script, "leave", limits)).rejects.toThrow("without an answer");
  await expect(askThread(script, "fill", limits)).rejects.toThrow("memory");
  await expect(askThread(script, "loop", { timeoutMs: 50 })).rejects.toThrow("time was up");
});
