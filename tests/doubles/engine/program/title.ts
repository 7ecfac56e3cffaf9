import type { Conversation } from "./conversation.ts";
import { askBriefly, type Part } from "./model.ts";
import type { Tree } from "./tree.ts";

const model = "gemini-3.1-flash-lite-preview";
const instruction =
  "You are a conversation title generator. Respond with ONLY a short conversation title (3-5 words, " +
  "title-cased, no prefix) describing the USER's intent.";

/** A new conversation gets a name from a small model. Without one it stays nameless. */
export async function nameConversation(
  { setting, settings, signal }: Tree,
  root: Conversation,
  parts: Part[],
): Promise<void> {
  const text = parts.map((part) => part.text ?? "").join("\n");
  let title = "A Scripted Conversation";
  const isScripted = setting.scripts.some(({ prompt, steps }) => steps && text.includes(prompt));
  if (!isScripted && settings.modelProvider !== "") {
    const body = {
      contents: [{ role: "user", parts: [{ text: `Name this conversation: ${text}` }] }],
      systemInstruction: { parts: [{ text: instruction }] },
      generationConfig: { maxOutputTokens: 64 },
    };
    try {
      title = await askBriefly(model, body, signal);
    } catch {
      return;
    }
  }
  root.tell({ sessionUpdate: "session_info_update", title: title.slice(0, 256) });
}
