import { useState } from "react";
import { type PlacedProject, projectPrimaryDevice } from "../facts/devices/project-device.ts";
import { chatOrConfig } from "../facts/open-chat.ts";
import { useLocalBridgeStatus } from "../kit/devices/bridge-status.ts";
import { DeviceGlyph } from "../kit/devices/device-glyph.tsx";
import { deviceKind } from "../kit/devices/device-kind.ts";
import { Icon } from "../kit/icons/icon.tsx";
import { deviceGroups } from "../menus/projects/project-devices.ts";
import { ThisDevice, type ThisDeviceOptions } from "../menus/projects/this-device.ts";
import { useTranslation } from "../store/language.tsx";
import { chatProjectContext } from "../store/projects/chat-project-context.ts";
import type { WorkspaceSnapshot } from "../store/snapshot.ts";
import { useWorkspace } from "../store/workspace-context.tsx";
import "./offline-device-chip.css";

interface Shown {
  name: string | undefined;
  platform: string | undefined;
  hardwareModel?: string | undefined;
  isOnline: boolean;
}

const deviceWorkspace = "ws_device_";

/** The other device on which a chat without a project works. */
function deviceOfChat(snapshot: WorkspaceSnapshot, own: ThisDevice): Shown | undefined {
  const { workspaceId, targetDeviceId } = chatOrConfig(snapshot) as {
    workspaceId?: string;
    targetDeviceId?: string;
  };
  if (!workspaceId?.startsWith(deviceWorkspace)) return undefined;
  const deviceId = targetDeviceId ?? workspaceId.slice(deviceWorkspace.length);
  const copies = snapshot.projects.flatMap(({ replicas = [] }) => replicas);
  const target = own.row(deviceId) ?? copies.find((copy) => copy.deviceId === deviceId);
  const isOnline = target?.online === true;
  if (isOnline && own.has({ deviceId, machineKey: target.machineKey })) return undefined;
  return {
    name: target?.deviceName ?? undefined,
    platform: target?.platform ?? undefined,
    isOnline,
  };
}

function deviceOfProject(
  snapshot: WorkspaceSnapshot,
  options: ThisDeviceOptions,
): (Shown & { isHere: boolean }) | undefined {
  const project = chatProjectContext(snapshot)?.project;
  if (project?.storageMode !== "local") return undefined;
  const [group] = deviceGroups([project], (each) => each, options).elsewhere;
  const isAvailable = project.available !== false;
  if (isAvailable && !group) return undefined;
  const device = projectPrimaryDevice(project as PlacedProject, options.devices);
  return {
    name: device?.name ?? group?.name,
    platform: device?.platform,
    hardwareModel: device?.hardwareModel,
    isOnline: isAvailable,
    isHere: !group,
  };
}

/** The folder of a project of this computer is gone: the user shows where it is now. */
function ChooseFolder({ project }: { project: WorkspaceSnapshot["projects"][number] }) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const [isBusy, setBusy] = useState(false);
  const [copy] = project.replicas ?? [];
  const workspaceId = project.defaultWorkspaceId ?? copy?.workspaceId;
  const uid = snapshot.identity.user?.uid;
  const { reconnect } = store.api?.localBridge ?? {};
  if (!reconnect || !workspaceId || !uid) return undefined;
  const choose = async () => {
    setBusy(true);
    try {
      const found = await reconnect(uid, workspaceId, project.id, copy?.cwd ?? project.cwd);
      if (found) await store.chatList.refreshList();
    } catch (error) {
      store.notices.notifyError(error);
    }
    setBusy(false);
  };
  return (
    <button
      type="button"
      className="chip-button"
      data-tooltip={t("plugins.chooseFolder")}
      disabled={isBusy}
      onClick={() => void choose()}
    >
      <Icon name="folderOpen" />
      <span>{t("plugins.chooseFolder")}</span>
    </button>
  );
}

function tooltipKey({ name, isOnline }: Shown, isNew: boolean): string {
  if (isOnline) return name ? "bridge.runningOn" : "general.deviceOnline";
  return `shell.offline${isNew ? "NewChat" : "History"}${name ? "Named" : ""}`;
}

/** Names the other device on which the open chat works, and tells whether it can be reached. */
export function OfflineDeviceChip() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const bridge = useLocalBridgeStatus(store);
  if (!store.api?.cloudDevices) return null;
  const options: ThisDeviceOptions = {
    devices: snapshot.devices ?? [],
    bridge,
    pageId: store.api.cloudDevices.deviceId,
    hasBridge: Boolean(store.api.localBridge),
  };
  const project = chatProjectContext(snapshot)?.project;
  const place = deviceOfProject(snapshot, options);
  const isLost = place?.isHere && !place.isOnline;
  const canChoose = isLost && store.api.localBridge?.reconnect && snapshot.identity.user;
  const hasFolder = project?.defaultWorkspaceId ?? project?.replicas?.[0]?.workspaceId;
  if (project && canChoose && hasFolder) return <ChooseFolder project={project} />;

  const shown = project ? place : deviceOfChat(snapshot, new ThisDevice(options));
  if (!shown) return null;
  const { name, platform, hardwareModel, isOnline } = shown;
  const isNew = !snapshot.chat || snapshot.chat.turns.length === 0;
  return (
    <span
      className={`toolbar-offline-device${isOnline ? " is-online" : ""}`}
      data-tooltip={t(tooltipKey(shown, isNew), name ? { device: name } : {})}
    >
      <DeviceGlyph kind={deviceKind(platform, "computer", hardwareModel)} />
      {name && (
        <>
          <span dir="auto">{name}</span>
          <span aria-hidden="true">·</span>
        </>
      )}
      <span>{t(isOnline ? "general.deviceOnline" : "general.deviceOffline")}</span>
    </span>
  );
}
