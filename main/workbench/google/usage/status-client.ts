import { randomUUID } from "node:crypto";
import { lstatSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { isAbsolute } from "node:path";

/**
 * The program that the engine runs for its status line. It keeps the public figures of the account and writes them to a
 * file. A copy of it lies beside that file, so it is one script and uses nothing but Node.
 */

type Fields = Record<string, unknown>;

const largestInput = 1_048_576;
const mostQuotas = 64;
const longestResetSeconds = 366 * 24 * 60 * 60;
const states = [
  "idle",
  "working",
  "tool_use",
  "reviewing",
  "authenticating",
  "initializing",
  "error",
];

const [target = "", nonce = ""] = process.argv.slice(2);

const isFields = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value);

async function readInput(): Promise<Fields> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of process.stdin as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > largestInput) throw new Error("Too much is told.");
    chunks.push(chunk);
  }
  const status: unknown = JSON.parse(Buffer.concat(chunks).toString());
  return isFields(status) ? status : {};
}

function resetTime({ reset_time: time, reset_in_seconds: seconds }: Fields): string | undefined {
  const at = typeof time === "string" && time.length < 80 ? Date.parse(time) : NaN;
  if (!Number.isNaN(at)) return new Date(at).toISOString();
  const isNear = typeof seconds === "number" && seconds > 0 && seconds <= longestResetSeconds;
  return isNear ? new Date(Date.now() + seconds * 1000).toISOString() : undefined;
}

function quotaOf(quota: Fields): Fields {
  const { remaining_fraction: fraction, remaining_amount: amount, disabled } = quota;
  const isText = typeof amount === "string" && /^\d{1,16}$/.test(amount);
  const count = isText ? Number(amount) : amount;
  const resetAt = resetTime(quota);
  return {
    ...(typeof fraction === "number" && fraction >= 0 && fraction <= 1
      ? { remainingFraction: fraction }
      : {}),
    ...(Number.isSafeInteger(count) && Number(count) >= 0 ? { remainingAmount: count } : {}),
    ...(resetAt ? { resetAt } : {}),
    ...(typeof disabled === "boolean" ? { disabled } : {}),
  };
}

function quotasOf(quota: unknown): Fields {
  const entries = isFields(quota) ? Object.entries(quota).slice(0, mostQuotas) : [];
  const kept = entries
    .filter(([id, value]) => /^[\w.:/ -]{1,120}$/.test(id) && isFields(value))
    .map(([id, value]) => [id, quotaOf(value as Fields)] as const);
  return Object.fromEntries(kept.filter(([, value]) => Object.keys(value).length > 0));
}

function write({ email, plan_tier: tier, agent_state: state, quota }: Fields): void {
  if (!isAbsolute(target) || !/^[0-9a-f]{64}$/.test(nonce)) throw new Error("Nobody asks.");
  const before = lstatSync(target, { throwIfNoEntry: false });
  if (before && (!before.isFile() || before.nlink !== 1)) throw new Error("It was redirected.");
  const status = {
    format: 1,
    nonce,
    checkedAt: new Date().toISOString(),
    ...(typeof email === "string" && /^\S+@\S+\.\S+$/.test(email) ? { email } : {}),
    ...(typeof tier === "string" && tier.length < 100 ? { tier } : {}),
    state: states.find((known) => known === state) ?? "unknown",
    quotas: quotasOf(quota),
  };
  const temporary = `${target}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, JSON.stringify(status), { mode: 0o600, flag: "wx" });
    renameSync(temporary, target);
  } finally {
    rmSync(temporary, { force: true });
  }
}

void readInput()
  .then(write)
  .catch(() => (process.exitCode = 1));
