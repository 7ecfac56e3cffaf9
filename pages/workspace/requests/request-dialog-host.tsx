/** The question that the open chat asks, in the composer's place. */
export function RequestDialogHost() {
  return null;
}
