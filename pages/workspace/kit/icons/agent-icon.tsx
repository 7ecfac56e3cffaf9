import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { Icon } from "./icon.tsx";

/** As in `assets/mark.svg`. Drawn here, since each answer has one, and an image is loaded anew for each. */
const Mark = ({ className }: { className: string }) => (
  <svg className={className} viewBox="0 0 40 40" aria-hidden="true" focusable="false">
    <rect width="40" height="40" rx="10" fill="#2b5fd9" stroke="none" />
    <path d="M13 13h14L13 27h14" stroke="#fff" strokeWidth="3.6" />
  </svg>
);

/** The mark of an agent. */
export function AgentIcon({ agent, className = "" }: { agent: string; className?: string }) {
  if (isZundraAgent(agent)) return <Mark className={`icon agent-brand ${className}`.trimEnd()} />;
  const name = agent === "codex" || agent === "claude" ? agent : "bot";
  return <Icon name={name} className={className} />;
}
