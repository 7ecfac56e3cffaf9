import type { ChatAttachment } from "@zundra/protocol/records/attachment";

export type InputPart = { type: "text"; text: string } | { type: "localImage"; path: string };

/** What the tool reads: the prompt, and where it finds what the user added to it. */
export function turnInput(prompt: string, attachments: readonly ChatAttachment[]): InputPart[] {
  const text = prompt.trim() === "" ? [] : [{ type: "text", text: prompt } as const];
  return [...text, ...attachments.map(partFor)];
}

function partFor(attachment: ChatAttachment): InputPart {
  const { kind, name, path, reference } = attachment;
  if (reference) {
    const { startLine, endLine = startLine } = reference;
    const lines = startLine === undefined ? "" : `#L${startLine}-L${endLine}`;
    return { type: "text", text: `User-selected ${reference.kind} reference: ${path}${lines}` };
  }
  if (kind === "image") return { type: "localImage", path };
  const label = kind === "folder" ? "folder" : "file";
  return { type: "text", text: `Attached ${label}: ${name}\nPath: ${path}` };
}
