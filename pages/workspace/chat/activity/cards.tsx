import { commandLineText } from "../../facts/tools/command-line.ts";
import { isRecord } from "@zundra/protocol/values";
import { structuredContentOf } from "@zundra/protocol/tool-results";
import type { ReactElement } from "react";
import type { CardCall } from "./card-call.ts";
import { directoryCard, findCard } from "./files/listing-cards.tsx";
import { readCard } from "./files/read-card.tsx";
import { planCard, skillCard } from "./files/words-cards.tsx";
import { mediaCard, researchCard } from "./media/media-cards.tsx";
import { ResourceIconRow } from "./results/resource-row.tsx";
import { TerminalCard } from "./terminal/terminal-card.tsx";
import { browserPageCard } from "./web/browser-page-card.tsx";
import { linkCard } from "./web/page-cards.tsx";
import { googleStepCard } from "./workspace/google-cards.tsx";
import { historyCard, overviewCard, scheduleCard } from "./workspace/overview-cards.tsx";

/** Makes the card of a call, or nothing where it doesn't fit. */
export type CardMaker = (call: CardCall) => ReactElement | undefined;

/** From a tool's call to what its open row holds: the first that fits. */
export const cards: readonly CardMaker[] = [
  toolListCard,
  browserPageCard,
  researchCard,
  mediaCard,
  overviewCard,
  historyCard,
  scheduleCard,
  googleStepCard,
  terminalCard,
  directoryCard,
  findCard,
  readCard,
  linkCard,
  skillCard,
  planCard,
];

function toolListCard({ view, result, place }: CardCall) {
  if (!view.tools?.length) return undefined;
  return <ResourceIconRow value={result} chatId={place.chatId} presentation={view} />;
}

function terminalCard({ kind, args, item, text }: CardCall) {
  if (kind !== "command") return undefined;
  const result = structuredContentOf(item.result) ?? (isRecord(item.result) ? item.result : {});
  const { aggregatedOutput, stdout, stderr, output, exitCode, exit_code } = result;
  const streams = [stdout, stderr].filter((part) => typeof part === "string" && part !== "");
  const said = [aggregatedOutput, streams.join("\n"), output, text];
  return (
    <TerminalCard
      command={commandLineText(args.command ?? args.CommandLine ?? args.command_line)}
      output={(said.find((part) => typeof part === "string" && part !== "") as string) ?? ""}
      exitCode={exitCode ?? exit_code}
    />
  );
}
