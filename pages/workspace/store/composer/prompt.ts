/** Puts the caret where the user writes, at the end of the text. */
export function focusPrompt(): void {
  const prompt = document.getElementById?.("prompt");
  if (!prompt) return;
  prompt.focus({ preventScroll: true });
  if (prompt instanceof HTMLTextAreaElement) {
    prompt.setSelectionRange(prompt.value.length, prompt.value.length);
  }
}
