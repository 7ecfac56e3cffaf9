import { expect, test } from "vitest";
import { SnapshotReader } from "./snapshot-reader.ts";
import type { WorkspaceSnapshot } from "./snapshot.ts";

test("a component's view changes with the fields that it has read, and with no others", () => {
  let snapshot = { draft: "", search: "" } as WorkspaceSnapshot;
  const commit = (patch: Partial<WorkspaceSnapshot>) => {
    snapshot = { ...snapshot, ...patch };
  };
  // Compared by hand: an assertion on a view would read its fields.
  const { getView } = new SnapshotReader(() => snapshot);
  const first = getView();
  expect(first.draft).toBe("");
  commit({ search: "tides" });
  expect(getView() === first).toBe(true);
  commit({ draft: "Dear" });
  const second = getView();
  expect(second === first).toBe(false);
  expect(second.draft).toBe("Dear");

  // Read for the first time long after the view was made.
  commit({ search: "tides in May" });
  expect(getView() === second).toBe(true);
  expect(getView().search).toBe("tides in May");
  commit({ search: "" });
  expect(getView() === second).toBe(false);
});
