import type { Local, Member } from "./members.ts";
import { common, groups } from "./table.ts";

/** How a member travels. */
export type Route = Pick<Exclude<Member, Local>, "kind" | "channel">;
type Routes = Readonly<Record<string, Route>>;

/** All that a page needs of the table, so that it carries no schema. */
export interface PageMembers {
  readonly common: Routes;
  readonly groups: Readonly<Record<string, Routes>>;
}

const routes = (members: Readonly<Record<string, Member>>): Routes =>
  Object.fromEntries(
    Object.entries(members).flatMap(([name, member]) =>
      member.kind === "local" ? [] : [[name, { kind: member.kind, channel: member.channel }]],
    ),
  );

/**
 * Without a cloud service the pages work directly on the main process, and find no
 * `workspaceCloud`.
 */
export function pageMembers({ cloudService }: { cloudService: boolean }): PageMembers {
  const published = Object.entries(groups).filter(
    ([name]) => cloudService || name !== "workspaceCloud",
  );
  return {
    common: routes(common),
    groups: Object.fromEntries(published.map(([name, members]) => [name, routes(members)])),
  };
}
