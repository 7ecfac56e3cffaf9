import { t } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import type { WorkspaceApi } from "../../../store/workspace-api.ts";
import { slashCommandsFor, slashQueryOf } from "./slash-commands.ts";

const api = {
  agentTasks: { sideQuestion: () => undefined },
  goals: { start: () => undefined },
  schedules: { createText: () => undefined },
} as unknown as WorkspaceApi;

test.each<[draft: string, isBusy: boolean, WorkspaceApi, commands: string | undefined]>([
  ["/", false, api, "plan side goal schedule review"],
  ["/", true, api, "plan side goal schedule"],
  ["/", false, {}, "plan review"],
  ["/B", false, api, "side"],
  ["/x", false, api, ""],
  ["/side and more", false, api, undefined],
  ["and /side", false, api, undefined],
])("“%s” (at work: %s) proposes what can be done", (draft, isBusy, offered, commands) => {
  const query = slashQueryOf(draft);
  const found =
    query === undefined ? undefined : slashCommandsFor(query, { t, api: offered, isBusy });
  expect(found?.map(({ id }) => id).join(" ")).toBe(commands);
});
