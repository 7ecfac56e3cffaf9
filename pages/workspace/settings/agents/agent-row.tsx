import type { ReactNode } from "react";
import { AgentIcon } from "../../kit/icons/agent-icon.tsx";
import { Progress } from "../../kit/page-pieces.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import type { ProgressView } from "./preparation-view.ts";

interface AgentRowProps {
  agent: string;
  label: string;
  description: string;
  /** While it is being prepared or signed in to. */
  progress?: (ProgressView & { hasBar: boolean }) | undefined;
  error?: string | undefined;
  control: ReactNode;
}

/** One agent: what it is, how far it has come, and what can be done. */
export function AgentRow({ agent, label, description, progress, error, control }: AgentRowProps) {
  return (
    <SettingsRow
      icon={<AgentIcon agent={agent} />}
      name={label}
      title={label}
      description={!progress && !error && description}
      control={control}
    >
      {progress && (
        <output className="settings-row-description" data-tooltip={progress.details}>
          {progress.text}
        </output>
      )}
      {progress?.hasBar && <Progress label={label} value={progress.percent} />}
      {error && (
        <div className="settings-row-description settings-error" role="alert">
          {error}
        </div>
      )}
    </SettingsRow>
  );
}
