import { isRecord } from "@zundra/protocol/values";
import type { Translate } from "@zundra/localization/strings";
import { truncateText, firstText } from "../../../facts/tools/tool-call.ts";
import type { CardCall } from "../card-call.ts";
import { recordsIn } from "../media/media-result.ts";
import type { Fields } from "../media/media-result.ts";
import { DetailFields, DetailRow, PathText } from "../parts/detail-row.tsx";

/** The first names of a list, and how many more there are. */
function namesText(list: readonly Fields[], most: number): string {
  const names = list.map(({ name, title }) => firstText([name, title])).filter(Boolean);
  if (names.length === 0) return "";
  const left = list.length - Math.min(most, names.length);
  return names.slice(0, most).join(", ") + (left > 0 ? ` +${left}` : "");
}

function devicesText(devices: readonly Fields[], t: Translate): string {
  const online = devices.filter((device) => Boolean(device.online));
  const named = online.map((device) => ({ name: device.deviceName ?? device.name }));
  const count = `${online.length} ${t("general.deviceOnline")}`;
  return [namesText(named, 3), count].filter(Boolean).join(" · ");
}

/** What there is in the workspace, as the agent saw it. */
export function overviewCard({ name, data, t }: CardCall) {
  if (!/(?:^|[._:/-])workspace_overview$/i.test(name) || !data) return undefined;
  const { projects, chats, devices, wakeQueue } = data;
  if (![projects, chats, devices].some(Array.isArray)) return undefined;
  const waiting = recordsIn(wakeQueue).length;
  const fields = [
    {
      label: t("shell.projects"),
      value: namesText(recordsIn(projects), 4) || String(recordsIn(projects).length),
    },
    { label: t("sidebar.chats"), value: String(recordsIn(chats).length) },
    { label: t("settings.devices"), value: devicesText(recordsIn(devices), t) },
    ...(waiting > 0 ? [{ label: t("assistants.tasksTitle"), value: String(waiting) }] : []),
  ];
  return <DetailFields fields={fields} />;
}

const mostMatches = 5;

/** What was found in earlier conversations. */
export function historyCard({ name, data, args, t }: CardCall) {
  if (!/(?:^|[._:/-])search_workspace_history$/i.test(name) || !data) return undefined;
  const { matches, memories, coverage } = data;
  if (!Array.isArray(matches) && !coverage) return undefined;
  const found = recordsIn(matches);
  const count = found.length + recordsIn(memories).length;
  const query = firstText([args.query]);
  const searched = isRecord(coverage) ? coverage.synchronizedChats : undefined;
  const chats = t("sidebar.chats");
  return (
    <div className="detail-card">
      <DetailRow
        isHead
        icon="search"
        note={typeof searched === "number" && `${searched} ${chats.toLowerCase()}`}
        figure={t("activity.matchesCount", { count })}
      >
        {query && <PathText>{query}</PathText>}
      </DetailRow>
      {found.slice(0, mostMatches).map(({ title, text }, index) => (
        <DetailRow
          // oxlint-disable-next-line react/no-array-index-key -- matches have no other name
          key={index}
          icon="message"
          note={<bdi>{truncateText(firstText([text]), 110)}</bdi>}
        >
          <bdi>{firstText([title]) || chats}</bdi>
        </DetailRow>
      ))}
      {count === 0 && <DetailRow icon="info">{t("activity.noMatches")}</DetailRow>}
    </div>
  );
}

const actionTexts = new Map([
  ["create", "schedule.new"],
  ["update", "schedule.updated"],
  ["pause", "schedule.pausedNotice"],
  ["resume", "schedule.resumedNotice"],
  ["delete", "schedule.deletedNotice"],
  ["run_now", "schedule.startedNotice"],
]);

const mostTasks = 8;

/** Tasks that the agent planned or changed. */
export function scheduleCard({ name, media, data, args, t }: CardCall) {
  if (name !== "schedule_task") return undefined;
  const value: Fields = media ?? data ?? {};
  const action = firstText([value.action, args.action]).toLowerCase();
  const tasks = recordsIn(Array.isArray(value.tasks) ? value.tasks : [value.task]);
  const told = t(actionTexts.get(action) ?? "schedule.updated");
  return (
    <div className="detail-card">
      {tasks.slice(0, mostTasks).map((task, index) => {
        // A single run that is over isn't paused.
        const isOver = task.kind === "once" && Boolean(task.lastStatus);
        const isPaused = task.enabled === false && !isOver;
        return (
          <DetailRow
            // oxlint-disable-next-line react/no-array-index-key -- tasks may lack an id
            key={index}
            icon={isPaused ? "pauseCircle" : "clock"}
            note={firstText([task.scheduleText])}
            figure={isPaused && t("schedule.paused")}
          >
            <bdi>{firstText([task.title, task.prompt]) || t("schedule.title")}</bdi>
          </DetailRow>
        );
      })}
      {tasks.length === 0 && (
        <DetailRow icon="clock">
          {action === "list"
            ? t("schedule.emptyChat")
            : [firstText([args.title]), told].filter(Boolean).join(" · ")}
        </DetailRow>
      )}
    </div>
  );
}
