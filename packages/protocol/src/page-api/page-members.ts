import type { CloudServiceAddresses } from "./groups/workspace-cloud.ts";
import type { Local, Member } from "./members.ts";
import { common, groups } from "./table.ts";
import type { AskedChannel } from "./types.ts";

/** How a member travels. */
export type Route = Pick<Exclude<Member, Local>, "kind" | "channel">;
type Routes = Readonly<Record<string, Route>>;

/** All that a page needs of the table, so that it carries no schema. */
export interface PageMembers {
  readonly common: Routes;
  readonly groups: Readonly<Record<string, Routes>>;
  readonly cloudService?: CloudServiceAddresses | undefined;
}

export interface PageMembersOptions {
  /**
   * Without a cloud service the pages work directly on the main process, and find no
   * `workspaceCloud`.
   */
  cloudService?: CloudServiceAddresses | undefined;
  /** What nobody answers here. Pages don't find it, nor what belongs to it alone. */
  missing?: readonly AskedChannel[];
}

export function pageMembers({ cloudService, missing = [] }: PageMembersOptions = {}): PageMembers {
  const isMissing = new Set<string>(missing);
  const routes = (members: Readonly<Record<string, Member>>): Routes =>
    Object.fromEntries(
      Object.entries(members).flatMap(([name, member]) => {
        if (member.kind === "local" || isMissing.has(member.channel)) return [];
        return [[name, { kind: member.kind, channel: member.channel }]];
      }),
    );
  const published = Object.entries(groups)
    .filter(([name]) => cloudService || name !== "workspaceCloud")
    .map(([name, members]) => [name, routes(members)] as const)
    .filter(([, members]) => Object.values(members).some(isAsked));
  return { common: routes(common), groups: Object.fromEntries(published), cloudService };
}

const isAsked = ({ kind }: Route) => kind !== "event" && kind !== "signal";
