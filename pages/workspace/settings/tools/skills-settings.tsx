import type { ExtensionsSnapshot } from "@zundra/protocol/records/extensions";
import type { ReactNode } from "react";
import { useBusyAction } from "../../kit/busy-action.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { AgentIcon } from "../../kit/icons/agent-icon.tsx";
import { Icon, type IconName } from "../../kit/icons/icon.tsx";
import { Badge, Card, Switch } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { InventoryProblems } from "./inventory-problems.tsx";
import { skillSummary } from "./skill-summary.ts";
import { ToolCompactGrid } from "./tool-compact-grid.tsx";
import { useExtensionsInventory } from "./use-extensions-inventory.ts";
import "./tools.css";

/** What agents know how to do. */
export function SkillsSettings() {
  const list = useExtensionsInventory();
  return (
    <>
      <InventoryProblems />
      {list && <Skills list={list} />}
    </>
  );
}

function Skills({ list }: { list: ExtensionsSnapshot }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const { curatedSkills, pluginSkills, importedSkills, runtimeSkills, systemSkills } = list;
  const api = store.api?.extensions;
  const importSkill = () =>
    void run(async () => {
      await api?.importSkill?.();
      await store.extensions.load();
    });
  const remove = (path: string) =>
    store.extensions.change(
      (before) => ({
        ...before,
        importedSkills: before.importedSkills.filter((skill) => skill.path !== path),
      }),
      () => api?.removeSkill?.(path),
    );
  return (
    <>
      <SettingsGroup
        title={t("tools.skillsTitle")}
        note={t("tools.skillsNote")}
        action={
          <button type="button" className="button quiet" disabled={busy} onClick={importSkill}>
            <Icon name="plus" />
            {t("tools.importSkill")}
          </button>
        }
      >
        <Card>
          {curatedSkills.map((skill) => (
            <SkillRow
              key={skill.id}
              skill={skill}
              icon={skill.icon as IconName}
              name={t(skill.titleKey)}
              badge={skill.badgeKey && t(skill.badgeKey)}
              description={t(skill.descKey)}
            />
          ))}
        </Card>
      </SettingsGroup>
      {pluginSkills.length > 0 && (
        <SettingsGroup title={t("skills.pluginSkillsTitle")} note={t("skills.pluginSkillsNote")}>
          <Card>
            {pluginSkills.map((skill) => (
              <SkillRow
                key={skill.path}
                skill={skill}
                icon="package"
                name={skill.name}
                isCode
                badge={
                  skill.pluginTitleKey
                    ? t(skill.pluginTitleKey)
                    : (skill.pluginTitle ?? skill.marketplaceName)
                }
                description={skillSummary(skill.description)}
              />
            ))}
          </Card>
        </SettingsGroup>
      )}
      {importedSkills.length > 0 && (
        <SettingsGroup title={t("skills.customTitle")} note={t("skills.customNote")}>
          <Card>
            {importedSkills.map((skill) => (
              <SkillRow
                key={skill.path}
                skill={skill}
                icon="bulb"
                name={skill.name}
                badge={t("tools.skillSharedBadge")}
                badgeTone="accent"
                description={skillSummary(skill.description)}
                actions={
                  <IconButton
                    icon="trash"
                    label={t("common.remove")}
                    onClick={() => remove(skill.path)}
                  />
                }
              />
            ))}
          </Card>
        </SettingsGroup>
      )}
      <SettingsGroup title={t("skills.systemTitle")} note={t("skills.systemNote")}>
        <ToolCompactGrid
          items={[
            ...runtimeSkills.map((skill) => ({ ...skill, icon: skill.icon as IconName })),
            ...systemSkills.map((skill) => ({ ...skill, icon: <AgentIcon agent={skill.agent} /> })),
          ]}
        />
      </SettingsGroup>
    </>
  );
}

interface SkillRowProps {
  skill: { path: string; enabled: boolean };
  icon: IconName;
  name: string;
  /** The name is the one by which agents know it. */
  isCode?: boolean;
  badge?: string | undefined;
  badgeTone?: string;
  description: string;
  actions?: ReactNode;
}

function SkillRow({ skill, icon, name, isCode, ...props }: SkillRowProps) {
  const { badge, badgeTone, description, actions } = props;
  const { store } = useWorkspace();
  const turn = (enabled: boolean) =>
    store.extensions.change(
      (list) => withSkill(list, skill.path, enabled),
      () => store.api?.extensions?.setSkillEnabled?.(skill.path, enabled),
    );
  return (
    <SettingsRow
      name={name}
      isInactive={!skill.enabled}
      icon={<Icon name={icon} />}
      title={
        <>
          {isCode ? <code>{name}</code> : name}
          {badge && <Badge tone={badgeTone}>{badge}</Badge>}
        </>
      }
      description={description}
      control={
        <>
          {actions && <span className="row-actions">{actions}</span>}
          <Switch label={name} checked={skill.enabled} onChange={turn} />
        </>
      }
    />
  );
}

function withSkill(list: ExtensionsSnapshot, path: string, enabled: boolean): ExtensionsSnapshot {
  const turned = <Skill extends { path: string }>(skills: readonly Skill[]) =>
    skills.map((skill) => (skill.path === path ? { ...skill, enabled } : skill));
  return {
    ...list,
    curatedSkills: turned(list.curatedSkills),
    pluginSkills: turned(list.pluginSkills),
    importedSkills: turned(list.importedSkills),
  };
}
