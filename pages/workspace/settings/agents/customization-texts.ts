import type { Customization } from "@zundra/protocol/records/extensions";
import type { IconName } from "../../kit/icons/icon.tsx";

type Kind = Customization["kind"];

interface KindView {
  icon: IconName;
  labelKey: string;
  descriptionKey: string;
  /** With which a new one begins. */
  begin: (name: string) => string;
}

export const customizationKinds: Readonly<Record<Kind, KindView>> = {
  agents: {
    icon: "bot",
    labelKey: "customizations.agents",
    descriptionKey: "customizations.agentsDescription",
    begin: (name) => `---\nname: ${name}\ndescription: \n---\n`,
  },
  rules: {
    icon: "listCheck",
    labelKey: "customizations.rules",
    descriptionKey: "customizations.rulesDescription",
    begin: () => "---\ntrigger: always_on\n---\n",
  },
  hooks: {
    icon: "terminal",
    labelKey: "customizations.hooks",
    descriptionKey: "customizations.hooksDescription",
    begin: () => "{\n}\n",
  },
};

/** What its author says of it, where that stands in one line. */
export function descriptionIn({ kind, content }: Customization): string | undefined {
  if (kind === "hooks") return undefined;
  return /^description:[ \t]*(["']?)([^\s>|"'].*?)\1[ \t]*\r?$/m.exec(content)?.[2];
}
