import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Account } from "../doubles/workspace-service/accounts/account.ts";
import type { WorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import { RunningProgram } from "../program/running-program.ts";
import { Person } from "../road/person.ts";
import { startCloud } from "./cloud-program.ts";

let folder: string;
let service: WorkspaceService;
let environment: NodeJS.ProcessEnv;
const programs: RunningProgram[] = [];

async function start(name: string): Promise<Person> {
  const program = await RunningProgram.start(join(folder, name), [], environment);
  programs.push(program);
  await program.pageIsThere();
  await program.signIn("Ada");
  return new Person(program);
}

async function accountOfAda(): Promise<Account> {
  const uid = await programs[0]!.inPage("zundra.identity.status().then((s) => s.user.uid)");
  return service.account(String(uid));
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "cloud-"));
  ({ service, environment } = await startCloud());
});
afterAll(async () => {
  for (const program of programs) await program.quit();
  await service.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

const plan = (sku: string, interval: string, amount: number) => ({
  kind: "membership",
  sku,
  name: "Plus",
  interval,
  amount,
  currency: "usd",
  credits: 1900,
  storageBytes: 50 * 1024 ** 3,
});

test("the account shows its plans and storage, and no foreign page is opened to pay", async () => {
  const here = await start("here");
  const ada = await accountOfAda();
  const plans = [
    plan("plus", "month", 900),
    plan("pro_1", "month", 2400),
    plan("pro_2", "year", 24_000),
  ];
  service.strike({
    name: "altered",
    at: "GET /v1/workspace/billing",
    times: 100,
    value: (text) => {
      const answer = JSON.parse(text) as { offers: object[] };
      return JSON.stringify({ ...answer, offers: [...answer.offers, ...plans] });
    },
  });
  expect(ada.quotaBytes).toBeGreaterThan(0);
  await here.presses("ctrl+comma");
  await here.clicks("Account");
  await here.sees("Used of");
  await here.clicks("Upgrade");
  await here.sees("$24 / month");
  await here.clicks("Yearly");
  await here.sees("$240 / year");
  service.strike({
    name: "altered",
    at: "POST /v1/workspace/billing/checkout",
    value: () => JSON.stringify({ url: "https://pay.example.org/" }),
  });
  await here.clicks("Choose plan");
  await here.sees("Purchases are being set up.");
  await here.presses("Escape");
  await here.seesNoMore("Yearly");
  await here.clicks("Add storage");
  await here.sees("100 GiB");
  await here.presses("Escape", "Escape");
});
