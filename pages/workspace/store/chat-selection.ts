import type { CommitRule, SnapshotPatch } from "./workspace-state.ts";

/** What is open beside a chat, and ends when another one is shown. */
const besideChat = {
  turnTarget: null,
  notificationRequestId: null,
  preparedActionId: null,
  composerMenuRequest: undefined,
  chatDetailsPanel: undefined,
  codeSearchOpen: false,
  shareChatId: null,
  shareArtifactHint: null,
} satisfies SnapshotPatch;

/** Another chat starts with nothing of the last one's but what comes with it. */
export const chatSelectionRule: CommitRule = {
  settle(next, before, patch) {
    if (next.selected !== before.selected) {
      const ended = Object.entries(besideChat).filter(
        ([name]) => patch[name as keyof typeof besideChat] === undefined,
      );
      return Object.fromEntries(ended);
    }
    const { notificationRequestId, requests } = next;
    const isAnswered =
      notificationRequestId != null &&
      patch.requests !== undefined &&
      !requests.some(({ id }) => id === notificationRequestId);
    return isAnswered ? { notificationRequestId: null } : undefined;
  },
};
