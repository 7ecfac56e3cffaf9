const uuid = "[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}";
const attachment = new RegExp(`^zundra-(?:attachment|local-context):${uuid}$`, "i");

/** Whether a path names something that was attached to a chat. */
export function isAttachmentReference(path: string): boolean {
  return attachment.test(path);
}

/** Windows takes any two slashes for the name of another computer, and signs in there by itself. */
export function isOnOtherComputer(path: string): boolean {
  return /^\s*[\\/]{2}/.test(path);
}

/** The path behind "file://", as Windows writes it too: "file:///C:/a" is "C:/a". */
export function withoutFileScheme(path: string): string {
  return path.replace(/^file:\/\/(?:\/(?=[a-z]:[\\/]))?/i, "");
}

/** A path as `decodeURIComponent` reads it; nothing when it is no proper encoding. */
export function decodedPath(path: string): string | undefined {
  try {
    return decodeURIComponent(path);
  } catch {
    return undefined;
  }
}
