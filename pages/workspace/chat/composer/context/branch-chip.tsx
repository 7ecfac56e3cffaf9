import { normalizeProjectPath } from "@zundra/protocol/paths";
import type { BranchSelection } from "@zundra/protocol/records/git";
import { useCallback, useEffect, useRef, useState } from "react";
import { chatOrConfig } from "../../../facts/open-chat.ts";
import { referencePathTooltip } from "../../../facts/paths/references.ts";
import { useMenuHost } from "../../../kit/menus/menu-host.tsx";
import type { MenuRow } from "../../../kit/menus/menu-items.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { ContextChip, splitLabel } from "./context-chip.tsx";

const isSameFolder = (one: string | null | undefined, other: string) =>
  normalizeProjectPath(one ?? "") === normalizeProjectPath(other);

/** The branches of a folder; read again when an agent or the user may have changed them. */
function useBranches(cwd: string) {
  const { store } = useWorkspace();
  const status = useWorkspaceValue(({ chat }) => chat?.status);
  const [found, setFound] = useState<{ cwd: string; branches: BranchSelection | undefined }>();
  const asked = useRef(0);

  const read = useCallback(async () => {
    const request = (asked.current += 1);
    // Who can't be asked has no branches.
    const branches = await store.api?.git?.branches?.(cwd).catch(() => undefined);
    if (request === asked.current) setFound({ cwd, branches });
  }, [store, cwd]);

  useEffect(() => {
    void read();
    const onFocus = () => void read();
    window.addEventListener("focus", onFocus);
    return () => {
      asked.current += 1;
      window.removeEventListener("focus", onFocus);
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- a turn may have changed them
  }, [read, status]);

  return { branches: found?.cwd === cwd ? found.branches : undefined, read };
}

interface BranchChipProps {
  cwd: string;
  disabled: boolean;
}

/** The branch that a folder shows, and the way to another one. */
export function BranchChip({ cwd, disabled }: BranchChipProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu, dialog } = useMenuHost();
  const { branches, read } = useBranches(cwd);
  const [isSwitching, setSwitching] = useState(false);
  if (!branches?.repository || !branches.current) return null;
  const { current, detached, worktrees = [] } = branches;

  const isStillHere = () => isSameFolder(chatOrConfig(store.getSnapshot()).cwd, cwd);

  const switchTo = async (branch: string, isNew = false) => {
    if (isSwitching) return;
    setSwitching(true);
    try {
      await store.projects.selectBranch(cwd, branch, isNew);
      if (isStillHere()) await read();
    } finally {
      setSwitching(false);
    }
  };

  const branchRow = (branch: string): MenuRow => {
    const isCurrent = !detached && branch === current;
    const elsewhere = worktrees.find(
      (worktree) => worktree.branch === branch && !isSameFolder(worktree.cwd, cwd),
    );
    return {
      id: `branch:${branch}`,
      label: branch,
      middleTruncate: true,
      checked: isCurrent,
      ...(elsewhere && {
        badge: t("branch.worktree"),
        title: referencePathTooltip(elsewhere.cwd),
      }),
      action: () => (isCurrent ? undefined : switchTo(branch)),
    };
  };

  const askForWorktree = () =>
    dialog({
      title: t("branch.createWorktree"),
      message: t("branch.createWorktreeDesc", { branch: current }),
      label: t("branch.newBranch"),
      initial: "zundra/",
      confirm: t("branch.create"),
      submit: (name) => {
        if (name.trim() && isStillHere()) void switchTo(name.trim(), true);
      },
    });

  const newWorktree: MenuRow = {
    id: "branch:new-worktree",
    label: t("branch.createWorktree"),
    icon: "plus",
    action: askForWorktree,
  };
  const items: MenuRow[] = [
    { heading: t("branch.menuTitle") },
    ...branches.branches.map(branchRow),
    ...(store.api?.git?.createWorktree ? [{ separator: true } as const, newWorktree] : []),
  ];

  const label = detached ? t("branch.detached", { commit: current }) : current;
  return (
    <ContextChip
      icon="branch"
      name={t("branch.menuTitle")}
      label={label}
      title={splitLabel(label)[1] && label}
      disabled={disabled || isSwitching}
      onOpen={(anchor) => openMenu(anchor, items, true)}
    />
  );
}
