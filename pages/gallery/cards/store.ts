import { t } from "@zundra/localization/strings";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { createWorkspaceController } from "../../workspace/store/workspace-controller.ts";
import { pause } from "../pause.ts";
import { wave } from "./wave.ts";

/** A picture of evening, noon or morning, as wide as its name says: "evening-640x400.png". */
function paint(path: string): string {
  const [, width = 640, height = 400] = /(\d+)x(\d+)/.exec(path) ?? [];
  const canvas = document.createElement("canvas");
  canvas.width = Number(width);
  canvas.height = Number(height);
  const context = canvas.getContext("2d");
  if (!context) return "";
  const hue = (path.length * 47 + path.charCodeAt(path.length - 12) * 31) % 360;
  const sky = context.createLinearGradient(0, 0, 0, canvas.height);
  sky.addColorStop(0, `hsl(${hue} 55% 55%)`);
  sky.addColorStop(0.7, `hsl(${(hue + 40) % 360} 70% 80%)`);
  sky.addColorStop(0.7, `hsl(${(hue + 120) % 360} 25% 35%)`);
  context.fillStyle = sky;
  context.fillRect(0, 0, canvas.width, canvas.height);
  return canvas.toDataURL("image/png");
}

/** As much of the page API as cards ask; it answers late, as the real one does. */
const api: WorkspaceApi = {
  chats: {
    async image(_chatId, source) {
      await pause(60);
      if (source.includes("missing")) throw new Error("ENOENT: no such file");
      return paint(source);
    },
    async media(_chatId, path) {
      await pause(60);
      if (path.includes("missing")) throw new Error("ENOENT: no such file");
      return wave(3);
    },
    async reveal() {
      await pause(60);
      return true;
    },
  },
};

export const store = createWorkspaceController(api, { translate: t });
