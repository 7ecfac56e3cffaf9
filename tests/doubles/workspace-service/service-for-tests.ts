import { afterEach, beforeEach } from "vitest";
import { ManualClock } from "../manual-clock.ts";
import type { Account } from "./accounts/account.ts";
import { PlainClient } from "./plain-client.ts";
import { startWorkspaceService, type WorkspaceService } from "./workspace-service.ts";

export interface ServiceForTests {
  clock: ManualClock;
  service: WorkspaceService;
  /** Whose token is "ada". */
  ada: Account;
  client: PlainClient;
}

/** The token of a user is their id. A device may have one of its own: "ada@one". */
async function verifyIdToken(token: string): Promise<{ uid: string }> {
  if (token === "forged") throw new Error(token);
  return { uid: token.replace(/@.*/, "") };
}

/** Whoever starts it closes it. */
export async function startServiceForTests(): Promise<ServiceForTests> {
  const clock = new ManualClock("2027-03-01T08:30:00Z");
  const service = await startWorkspaceService({ clock, verifyIdToken });
  return { clock, service, ada: service.account("ada"), client: new PlainClient(service, "ada") };
}

/** A new service for each test of a file. A test in which somebody broke a rule fails. */
export function serviceForTests(): ServiceForTests {
  const all = {} as ServiceForTests;
  beforeEach(async () => {
    Object.assign(all, await startServiceForTests());
    all.ada.chats.add({ id: "chat" });
  });
  afterEach(() => all.service.close());
  return all;
}
