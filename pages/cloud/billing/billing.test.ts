import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";

const all = serviceForTests();
let computer: CloudComputer;
let api: WorkspaceApi;
const opened = vi.fn<(address: string) => undefined>();

beforeEach(async () => {
  opened.mockClear();
  computer = new CloudComputer(all.service);
  computer.main.answer({ "app:external": opened });
  await computer.open();
  ({ api } = computer.pages[0]!);
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

test("plans are paid for on the payment provider's pages", async () => {
  await api.billing?.checkout?.("credits_100");
  await api.cloudStorage?.checkout?.("1tib");
  await api.billing?.portal?.();
  expect(opened.mock.calls.map(([address]) => address)).toEqual([
    "https://checkout.stripe.com/c/pay/credits_100",
    "https://checkout.stripe.com/c/pay/storage_1tib",
    "https://billing.stripe.com/p/session/1",
  ]);
});

test("what was written is saved before somebody else's page opens", async () => {
  const { store } = computer.pages[0]!;
  const saved = vi.fn<(changes: unknown) => void>();
  computer.main.answer({
    "drafts:save": async (changes) => {
      await new Promise((resolve) => setTimeout(resolve, 20));
      saved(changes);
      return { saved: true };
    },
  });
  opened.mockImplementationOnce(() => {
    expect(saved).toHaveBeenCalled();
    return undefined;
  });
  store.composer.setDraft("Half a thought");
  await vi.waitUntil(() => store.getSnapshot().draft === "Half a thought");
  await api.billing?.checkout?.("credits_100");
  expect(opened).toHaveBeenCalled();
});

test.each([
  "https://checkout.stripe.com.example.org/pay",
  "https://checkout.stripe.com@example.org/pay",
  "http://checkout.stripe.com/pay",
  "javascript:alert(1)",
  7,
])("any other page stays closed: %s", async (url) => {
  all.service.strike({
    name: "altered",
    at: "POST /v1/workspace/billing/checkout",
    value: () => JSON.stringify({ url }),
  });
  await expect(api.billing?.checkout?.("credits_100")).rejects.toThrow("Invalid billing URL");
  expect(opened).not.toHaveBeenCalled();
});

test("a catalogue or storage of another form counts as none", async () => {
  await expect(api.billing?.catalog?.()).resolves.toMatchObject({ available: true });
  const wrong = { offers: [{ kind: "credits", amount: "much" }], usedBytes: -1 };
  for (const at of ["GET /v1/workspace/billing", "GET /v1/workspace/storage"] as const) {
    all.service.strike({
      name: "altered",
      at,
      value: (answer) => JSON.stringify({ ...JSON.parse(answer), ...wrong }),
    });
  }
  await expect(api.billing?.catalog?.()).rejects.toThrow("no readable answer");
  await expect(api.cloudStorage?.status?.()).rejects.toThrow("no readable answer");
});
