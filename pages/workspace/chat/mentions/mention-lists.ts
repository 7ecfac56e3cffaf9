import type { Translate } from "@zundra/localization/strings";
import { ascending, chatActivityTime, isBotChatId, timeValue } from "@zundra/protocol/chat-list";
import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { ContextCandidate } from "@zundra/protocol/records/files";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { ProjectFinder } from "@zundra/protocol/sidebar-groups";
import { assistantSummary } from "../../facts/assistant-words.ts";
import type { DeviceRow } from "../../facts/devices/device-rows.ts";
import { normalisePlatform, platformLabel } from "../../facts/devices/platforms.ts";
import type { ChatRow } from "../../store/snapshot.ts";
import type { MentionItem } from "./mention-items.ts";
import type { ChangedFileEntry } from "./recent-changed-files.ts";

/** Everything that a mention can stand for but files; the newest comes first. */
export interface MentionedPlaces {
  conversations: readonly MentionItem[];
  projects: readonly MentionItem[];
  byProject: ReadonlyMap<string, readonly MentionItem[]>;
}

export const newestFirst = (a: MentionItem, b: MentionItem): number =>
  ascending(timeValue(b.updatedAt), timeValue(a.updatedAt));

const laterOf = (...times: (string | undefined)[]) =>
  times.toSorted((a, b) => ascending(timeValue(b), timeValue(a)))[0];

export function mentionedPlaces(
  chats: readonly ChatRow[],
  allProjects: readonly ProjectRecord[],
  currentChatId: string | null | undefined,
): MentionedPlaces {
  const finder = new ProjectFinder(allProjects);
  const conversations = chats.flatMap((chat): MentionItem[] => {
    if (chat.archived || chat.id === currentChatId || isBotChatId(chat.id)) return [];
    const project = finder.projectOf(chat);
    if (project?.state) return [];
    return [
      {
        kind: "conversation",
        id: chat.id,
        label: chat.title,
        detail: project?.name,
        updatedAt: chatActivityTime(chat),
        projectId: project?.id,
        projectName: project?.name,
      },
    ];
  });
  conversations.sort(newestFirst);

  const byProject = new Map<string, MentionItem[]>();
  for (const conversation of conversations) {
    const { projectId } = conversation;
    if (projectId) byProject.set(projectId, [...(byProject.get(projectId) ?? []), conversation]);
  }
  const projects = allProjects
    .filter(({ state }) => !state)
    .map((project): MentionItem => {
      const { id, name: label, cwd: path, createdAt } = project;
      const own = byProject.get(id) ?? [];
      const updatedAt = laterOf(own[0]?.updatedAt, createdAt);
      return { kind: "project", id, label, path, chatCount: own.length, updatedAt, project };
    })
    .toSorted((a, b) => newestFirst(a, b) || a.label.localeCompare(b.label));
  return { conversations, projects, byProject };
}

const handhelds: readonly unknown[] = ["web", "ios", "ipados", "android"];

/** The account's computers, on which agents can be asked to work. */
export const mentionedDevices = (devices: readonly DeviceRow[], t: Translate): MentionItem[] =>
  devices
    .filter(({ clientKind = "desktop", platform }) => {
      return clientKind === "desktop" && !handhelds.includes(normalisePlatform(platform));
    })
    .map(({ deviceId, deviceName, platform, online, lastSeenAt }): MentionItem => ({
      kind: "device",
      id: deviceId,
      label: deviceName?.trim() || (platform ? platformLabel(platform) : t("devices.computer")),
      detail: t(online ? "general.deviceOnline" : "general.deviceOffline"),
      updatedAt: lastSeenAt,
    }))
    .toSorted((a, b) => a.label.localeCompare(b.label));

/** Other assistants that can be addressed. */
export const mentionedMates = (
  mates: readonly PersonalBot[],
  chats: readonly ChatRow[],
): MentionItem[] =>
  mates
    .map((bot): MentionItem => {
      const chat = chats.find(({ id }) => id === bot.primaryChatId);
      const updatedAt = (chat && chatActivityTime(chat)) || bot.updatedAt;
      const detail = assistantSummary(bot.soulMarkdown);
      return { kind: "assistant", id: bot.id, label: bot.name, detail, updatedAt, bot };
    })
    .toSorted(newestFirst);

/** Two spellings of one path. */
const fileKey = (path: string) =>
  path
    .replaceAll("\\", "/")
    .replace(/^\/private(?=\/var\/)/, "")
    .replace(/\/+$/, "")
    .toLowerCase();

export interface MentionedFiles {
  /** Made or changed in the chat; the newest comes first. */
  artifacts: readonly MentionItem[];
  /** Found in the chat's folder, with whatever else the search has found. */
  files: readonly MentionItem[];
}

export function mentionedFiles(
  changed: readonly Pick<ChangedFileEntry, "id" | "label" | "path" | "detail">[],
  candidates: readonly ContextCandidate[],
): MentionedFiles {
  const seen = new Set<string>();
  const isNew = ({ path, label }: { path?: string | undefined; label: string }) => {
    const keys = [fileKey(path ?? label), fileKey(label)];
    const isKnown = keys.some((key) => seen.has(key));
    if (!isKnown) for (const key of keys) seen.add(key);
    return !isKnown;
  };
  return {
    artifacts: changed.filter(isNew).map((entry) => ({ kind: "file", ...entry })),
    files: candidates.filter((entry) => entry.kind !== "conversation" && isNew(entry)),
  };
}

const depth = (label: string) => label.replace(/\/$/, "").split("/").length;

/** What lies near the top comes first, folders before files. */
export const byPlace = (a: MentionItem, b: MentionItem): number =>
  depth(a.label) - depth(b.label) ||
  Number(b.kind === "folder") - Number(a.kind === "folder") ||
  a.label.localeCompare(b.label);
