import { Markdown } from "../../../content/markdown/markdown.tsx";
import { firstText } from "../../../facts/tools/tool-call.ts";
import type { CardCall } from "../card-call.ts";
import { DetailRow } from "../parts/detail-row.tsx";

const textsIn = (value: unknown): string[] =>
  [value]
    .flat()
    .filter((text) => typeof text === "string")
    .map((text) => text.trim())
    .filter(Boolean);

/** Skills that an agent took to hand. */
export function skillCard(call: CardCall) {
  if (call.kind !== "skill") return undefined;
  const { resolved_skill_names, requested_skill_names, skill } = call.args;
  const names = new Set([resolved_skill_names, requested_skill_names, skill].flatMap(textsIn));
  if (names.size === 0) return undefined;
  return (
    <>
      <div className="detail-card">
        {[...names].map((name, index) => (
          <DetailRow key={name} icon="package" note={index === 0 && call.summary}>
            {name}
          </DetailRow>
        ))}
      </div>
      <Markdown text={call.text} chatId={call.place.chatId} linksOnly friendlyTools />
    </>
  );
}

const planTool = /(?:^|[._:/-])(?:exit|enter)[._-]?plan[._-]?mode$/i;

/** A plan that the agent laid, or why it wants to lay one. */
export function planCard({ rawName, args, place }: CardCall) {
  const plan = planTool.test(rawName) ? firstText([args.plan, args.reason]) : "";
  if (!plan) return undefined;
  return <Markdown text={plan} chatId={place.chatId} linksOnly friendlyTools />;
}
