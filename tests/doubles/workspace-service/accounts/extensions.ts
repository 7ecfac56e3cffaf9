import {
  accountExtensions,
  type AccountExtension,
} from "@zundra/protocol/records/account-extensions";
import * as z from "zod/mini";
import { route } from "../transport/route.ts";

const server = z.strictObject({
  name: z.string().check(z.minLength(1)),
  url: z.optional(z.string()),
  enabled: z.optional(z.boolean()),
  headers: z.optional(z.record(z.string(), z.string())),
  onlyIfAbsent: z.optional(z.boolean()),
});

/** What an account's agents in the cloud have beside their own tools. */
export class Extensions {
  readonly servers = new Map<string, z.infer<typeof server>>();
  /** By the device that brought them. */
  readonly snapshots = new Map<string, AccountExtension[]>();
  readonly #changed: () => void;

  constructor(changed: () => void) {
    this.#changed = changed;
  }

  /** Values of headers are secrets, which never come back. */
  get state(): object {
    return {
      managedMcp: [...this.servers.values()].map(({ name, url, enabled = true, headers = {} }) => {
        return { name, url, enabled, headerKeys: Object.keys(headers), oauthConnected: false };
      }),
      sharedSkills: [],
      accountExtensions: [...this.snapshots].flatMap(([source, entries]) =>
        entries.map(({ id, kind, name, enabled }) => ({ source, id, kind, name, enabled })),
      ),
    };
  }

  replace(source: string, entries: AccountExtension[]): object {
    this.snapshots.set(source, entries);
    this.#changed();
    return {};
  }

  add({ onlyIfAbsent, ...added }: z.infer<typeof server>): object {
    if (!onlyIfAbsent || !this.servers.has(added.name)) this.servers.set(added.name, added);
    this.#changed();
    return {};
  }

  enable(name: string, enabled: boolean): object {
    const known = this.servers.get(name);
    if (known) known.enabled = enabled;
    this.#changed();
    return {};
  }

  remove(name: string): object {
    this.servers.delete(name);
    this.#changed();
    return {};
  }
}

const text = z.string();
const nothing = () => ({});
const place = "/v1/workspace/extensions";
const snapshot = z.strictObject({ source: text, entries: accountExtensions });
const change = z.strictObject({ name: text, enabled: z.boolean() });

export const extensionRoutes = [
  route(`GET ${place}`, {}, ({ account }) => account.extensions.state),
  route(`PUT ${place}/snapshot`, { body: snapshot }, ({ account, body }) =>
    account.extensions.replace(body.source, body.entries),
  ),
  route(`POST ${place}/mcp`, { body: server }, ({ account, body }) => account.extensions.add(body)),
  route(`PATCH ${place}/mcp`, { body: change }, ({ account, body }) =>
    account.extensions.enable(body.name, body.enabled),
  ),
  route(`DELETE ${place}/mcp/:name`, {}, ({ account, ids }) => account.extensions.remove(ids.name)),
  route(`POST ${place}/mcp/login`, { body: z.strictObject({ name: text }) }, nothing),
  route(`POST ${place}/plugins`, { body: z.strictObject({ name: text, path: text }) }, nothing),
  route(`DELETE ${place}/plugins/:name`, {}, nothing),
  route(`POST ${place}/marketplaces`, { body: z.strictObject({ source: text }) }, nothing),
  route(`POST ${place}/skills/import`, { body: z.looseObject({}) }, nothing),
  route(
    `PATCH ${place}/skills`,
    {
      body: z.strictObject({
        path: text.check(z.regex(/^cloud-extension:[^/]+\/[^/]+$/)),
        enabled: z.boolean(),
      }),
    },
    nothing,
  ),
];
