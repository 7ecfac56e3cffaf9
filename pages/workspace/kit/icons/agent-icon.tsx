import { isZundraAgent } from "@zundra/protocol/engine-identity";
import mark from "../../assets/mark.svg";
import { Icon } from "./icon.tsx";

/** The mark of an agent. */
export function AgentIcon({ agent, className = "" }: { agent: string; className?: string }) {
  if (isZundraAgent(agent)) {
    return (
      <img
        className={`icon agent-brand ${className}`.trimEnd()}
        src={mark}
        alt=""
        decoding="sync"
      />
    );
  }
  const name = agent === "codex" || agent === "claude" ? agent : "bot";
  return <Icon name={name} className={className} />;
}
