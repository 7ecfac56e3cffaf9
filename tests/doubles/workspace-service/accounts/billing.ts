import { settings } from "@zundra/protocol/settings";
import * as z from "zod/mini";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import type { Account } from "./account.ts";

const GiB = 1024 ** 3;
const price = { currency: "usd", interval: "month" };
const offers = [
  { kind: "credits", sku: "credits_100", name: "100 credits", amount: 1000, credits: 100 },
  { kind: "storage", sku: "storage_100gib", name: "100 GiB", amount: 200, storageBytes: 100 * GiB },
  { kind: "storage", sku: "storage_1tib", name: "1 TiB", amount: 1000, storageBytes: 1024 * GiB },
].map((offer) => ({ ...price, ...offer }));

const { checkoutOrigin, billingPortalOrigin } = settings.web;

function storageOf({ files, uid, quotaBytes }: Account): object {
  const { usedBytes } = files;
  const availableBytes = Math.max(0, quotaBytes - usedBytes);
  const owners = [{ id: uid, bytes: usedBytes }];
  return { quotaBytes, usedBytes, availableBytes, readOnly: availableBytes === 0, owners };
}

export const billingRoutes = [
  route("GET /v1/workspace/billing", {}, ({ account }) => {
    const free = { storageBytes: account.quotaBytes };
    return { available: true, canManage: true, free, offers };
  }),
  route(
    "POST /v1/workspace/billing/checkout",
    { body: z.strictObject({ sku: z.string() }), key: "any" },
    ({ body }) => {
      if (!offers.some(({ sku }) => sku === body.sku)) throw new Refusal(404, "offer_not_found");
      return { url: `${checkoutOrigin}/c/pay/${body.sku}` };
    },
  ),
  route("POST /v1/workspace/billing/portal", { body: z.optional(z.strictObject({})) }, () => ({
    url: `${billingPortalOrigin}/p/session/1`,
  })),
  route("GET /v1/workspace/storage", {}, ({ account }) => storageOf(account)),
  route("GET /v1/workspace/storage/billing", {}, () => {
    return { offers: offers.filter(({ kind }) => kind === "storage") };
  }),
];
