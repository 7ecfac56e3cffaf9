import { parseAddress } from "@zundra/protocol/addresses";
import { billingCatalogSchema, cloudStorageSchema } from "@zundra/protocol/records/billing";
import { settings } from "@zundra/protocol/settings";
import { forUser } from "@zundra/protocol/user-error";
import { isRecord } from "@zundra/protocol/values";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import { readAnswer } from "../read-answer.ts";

const { checkoutOrigin, billingPortalOrigin } = settings.web;

const storagePlans: Readonly<Record<string, string>> = {
  "100gib": "storage_100gib",
  "1tib": "storage_1tib",
};

/** Plans, credits and room for files. They are paid for on the payment provider's own pages, and on no others. */
export function billingGroup({
  host,
  account,
  prepareToLeave,
}: FacadeContext): Pick<WorkspaceApi, "billing" | "cloudStorage"> {
  const openPage = async (
    place: "checkout" | "portal",
    { body, origins, problem }: { body: object; origins: readonly string[]; problem: string },
  ) => {
    const from = account();
    await prepareToLeave();
    const path = `/v1/workspace/billing/${place}`;
    const key = place === "checkout" ? crypto.randomUUID() : undefined;
    const answer = await from.client.request(path, "POST", body, key);
    from.ensureCurrent();
    const address = parseAddress(isRecord(answer) ? answer.url : undefined);
    if (!address || !origins.includes(address.origin)) throw new Error(problem);
    if (!host.app?.openExternal) throw forUser("This host cannot open billing links.");
    await host.app.openExternal(address.href);
  };

  const ask = (place: string) => account().client.request(`/v1/workspace/${place}`);

  return {
    billing: {
      catalog: async () => readAnswer(billingCatalogSchema, await ask("billing")),
      checkout: (sku) =>
        openPage("checkout", {
          body: { sku },
          origins: [checkoutOrigin, billingPortalOrigin],
          problem: "Invalid billing URL",
        }),
      portal: () =>
        openPage("portal", {
          body: {},
          origins: [billingPortalOrigin],
          problem: "Invalid billing URL",
        }),
    },
    cloudStorage: {
      status: async () => readAnswer(cloudStorageSchema, await ask("storage")),
      catalog: () => ask("storage/billing"),
      checkout: (plan) =>
        openPage("checkout", {
          body: { sku: storagePlans[plan] ?? plan },
          origins: [checkoutOrigin],
          problem: "Invalid checkout URL",
        }),
    },
  };
}
