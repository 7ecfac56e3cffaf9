/** What `chatDetailsPanel` names of the open chat: its context, changes or artifacts. */
export function ChatDetailsPanel() {
  return null;
}
