/** Puts the caret where the user writes, at the end of the text. */
export function focusPrompt(): void {
  const prompt = document.getElementById?.("prompt");
  if (!prompt) return;
  prompt.focus({ preventScroll: true });
  if (prompt instanceof HTMLTextAreaElement) {
    prompt.setSelectionRange(prompt.value.length, prompt.value.length);
  }
}

/** Leads to the button that prepares the agent. False where nothing is said of that below the text. */
export function focusPreparation(): boolean {
  const offer = document.querySelector?.(".agent-preparation");
  // While it is prepared, the only button would end that.
  const button = offer?.querySelector<HTMLElement>(".primary");
  button?.focus({ preventScroll: true, focusVisible: true });
  return Boolean(offer);
}
