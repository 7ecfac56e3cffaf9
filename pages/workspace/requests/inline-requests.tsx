/** Approvals and forms of the open chat, in the tray on which the composer lies. */
export function InlineRequests() {
  return null;
}
