import { randomUUID } from "node:crypto";
import type { AgentTab, Handover } from "./agent-tab.ts";
import type { BrowserResult } from "./browser-result.ts";
import type { SeenOptions } from "./browser-tools.ts";
import { type Handovers, isProtected } from "./handovers.ts";
import { marksScript, withoutMarks } from "./page-marks.ts";
import { cleanText, readPage } from "./page-reader.ts";

const withheld =
  "[Automation paused. Complete the protected step directly in the live browser. Page text, field values and screenshots are withheld.]";
const shownConsoleEntries = 20;

/** What the agent gets to know of the page as it is now. */
export async function snapshot(
  tab: AgentTab,
  handovers: Handovers,
  options: SeenOptions,
  /** For what the page began to wait; the user may be quicker than the reading. */
  asked = tab.handover,
  /** A click may lead elsewhere only after a while. */
  attempts = 3,
): Promise<BrowserResult> {
  const risk = await tab.risk();
  if (risk && !asked) {
    const summary =
      risk === "login_required"
        ? "Sign in once in Canvas to continue."
        : "Complete the security verification in Canvas.";
    handovers.pause(tab, risk, summary);
  }
  if (risk || isProtected(tab)) return result(tab, withheld, tab.handover ?? asked);
  const { document } = tab;
  const { view } = tab.tab;
  const { title } = view;
  const heading = `[Page] ${cleanText(title)} - ${tab.address}`;
  const { text: read, controls } = await readPage(tab.send, tab.references, heading);
  if (tab.document !== document) {
    if (attempts > 1) {
      await tab.ready(tab.ended);
      return snapshot(tab, handovers, options, asked, attempts - 1);
    }
    throw new Error("The page changed while reading it. Request a fresh snapshot.");
  }
  const riskMeanwhile = await tab.risk();
  if (riskMeanwhile) {
    handovers.pause(tab, riskMeanwhile, "Complete the protected step directly in Canvas.");
    return snapshot(tab, handovers, options);
  }
  tab.references.replace(controls);
  const said = tab.messages.map((message) => `[alert ${JSON.stringify(cleanText(message))}]`);
  tab.messages = [];
  const text = [read, ...said].join("\n");
  const wantsPicture = options.includeScreenshot || options.setOfMarks;
  const picture = wantsPicture ? await takePicture(tab, options.setOfMarks === true) : undefined;
  return {
    ...result(tab, text, tab.handover ?? asked),
    title,
    ...(options.includeConsole && { console: tab.console.slice(-shownConsoleEntries) }),
    ...(picture && {
      screenshot: picture,
      message:
        "Screenshot pixels and CSS viewport dimensions are included. Coordinate fallback uses CSS viewport coordinates; prefer @e references.",
    }),
  };
}

function result(tab: AgentTab, text: string, handover: Handover | undefined): BrowserResult {
  const downloads = tab.downloads.take();
  return {
    status: handover ? "handover_required" : "ready",
    tabId: tab.tab.id,
    url: tab.address,
    snapshot: text,
    ...(handover && { reason: handover.reason, handoverId: handover.id }),
    ...(downloads.length > 0 && { downloads }),
  };
}

async function takePicture(tab: AgentTab, hasMarks: boolean) {
  const id = `zundra-marks-${randomUUID()}`;
  const { document } = tab;
  try {
    if (hasMarks) await tab.run(await marksScript(tab.send, tab.references, id));
    const [cssWidth, cssHeight] = (await tab.run("[innerWidth, innerHeight]")) as [number, number];
    // Without it, what lies outside the window is missing.
    const clip = { x: 0, y: 0, width: cssWidth, height: cssHeight, scale: 1 };
    const { data } = await tab.send<{ data: string }>("Page.captureScreenshot", { clip });
    // A picture of another document would mislead the next click.
    if (tab.document === document) tab.pictureTaken();
    const bytes = Buffer.from(data, "base64");
    return {
      mimeType: "image/png",
      data,
      // The header of each PNG file tells them.
      width: bytes.readUInt32BE(16),
      height: bytes.readUInt32BE(20),
      cssWidth,
      cssHeight,
    };
  } finally {
    if (hasMarks) await tab.run(withoutMarks(id)).catch(() => {});
  }
}
