import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { startCloud } from "../cloud/cloud-program.ts";
import type { WorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import { RunningProgram } from "../program/running-program.ts";
import { Person } from "./person.ts";

const patience = { timeout: 30_000 };
const day = 24 * 3_600_000;

let home: string;
let service: WorkspaceService;
let program: RunningProgram;

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), "assistant-"));
  const cloud = await startCloud();
  ({ service } = cloud);
  program = await RunningProgram.start(home, [], cloud.environment);
});
afterAll(async () => {
  await program.quit();
  await service.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

test("somebody makes an assistant, gives it a task for tomorrow, reads what came of it, and lets it go", async () => {
  await program.pageIsThere();
  await program.signIn("Ada");
  const uid = String(await program.inPage("zundra.identity.status().then((s) => s.user.uid)"));
  const { assistants, chats } = service.account(uid);
  const ada = new Person(program);

  await ada.clicks("New mate");
  await ada.sees("A dedicated teammate");
  await ada.types("Fern");
  await ada.presses("Return");
  await ada.clicks("Message Fern…");
  await ada.types("Order seed potatoes tomorrow");
  await ada.presses("Return");
  const fern = await vi.waitFor(() => {
    const made = assistants.list().find(({ name }) => name === "Fern");
    expect(chats.get(made?.primaryChatId ?? "").turns).toHaveLength(1);
    return assistants.get(made!.id);
  }, patience);
  const { primaryChatId } = fern.bot;
  const title = "Order seed potatoes";
  fern.duties.push({ id: "order", kind: "schedule", title, enabled: true });
  chats.say(primaryChatId, "I will, and ask you before I pay.");
  chats.end(primaryChatId);
  await ada.sees("I will, and ask you before I pay.");

  // The next morning.
  service.time.offsetMs = day;
  fern.actions.prepare("gmail.send", { recipient: "farm@example.org", body: "Ten kilos, please." });
  await ada.isAsked("Ten kilos, please.");
  await ada.clicks("Approve and execute");
  await ada.sees("Action completed");
  expect(fern.actions.done).toMatchObject([{ payload: { body: "Ten kilos, please." } }]);

  await ada.clicks("More options");
  await ada.clicks("Delete");
  await ada.clicks("Delete");
  await ada.seesNoMore("Fern");
  expect(assistants.list(true).map(({ roleKind }) => roleKind)).toEqual(["chief-of-staff"]);
});
