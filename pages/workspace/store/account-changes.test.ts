import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { doRandomSteps } from "../../../tests/chats/random-steps.ts";
import { ada, MainProcess, settingsWith, signedOut } from "../../../tests/doubles/main-process.ts";
import { createWorkspaceController } from "./workspace-controller.ts";

beforeEach(() => vi.stubGlobal("document", { documentElement: { dataset: {} } }));
afterEach(() => vi.unstubAllGlobals());

const settled = () => new Promise((resolve) => setImmediate(resolve));

/** One reading of the settings that the main process has not answered yet. */
interface Reading {
  answer: (appVersion: string) => void;
  fail: () => void;
}

test("however accounts come and go, a page shows what was last read for the one that is there", () =>
  doRandomSteps({
    steps: 60,
    begin: (chance) => {
      const readings: Reading[] = [];
      const main = new MainProcess({
        "settings:read": () =>
          new Promise((resolve, reject) => {
            readings.push({
              answer: (appVersion) => resolve({ ...settingsWith(), appVersion }),
              fail: () => reject(new Error("The connection was lost.")),
            });
          }),
      });
      const store = createWorkspaceController(main.pageApi());
      const booted = store.boot();

      const model = {
        uid: undefined as string | undefined,
        initialized: false,
        appVersion: undefined as string | undefined,
        hasNotice: false,
      };
      /** The reading whose answer the page waits for. */
      let awaited: Reading | undefined;
      let lastVersion = 0;

      const change = async (uid?: string) => {
        await booted;
        const identity = uid
          ? ({ status: "signed-in", user: { ...ada, uid } } as const)
          : signedOut;
        await main.tell("identity:changed", { ...identity, configured: true });
        await settled();
        if (uid === model.uid) return;
        // What the program told before anybody signed in is still to be read.
        const hasNotice = model.uid === undefined && model.hasNotice;
        Object.assign(model, { uid, initialized: false, appVersion: undefined, hasNotice });
        awaited = uid ? readings.at(-1) : undefined;
      };
      /** Any of them, also one that nobody waits for. */
      const takeReading = () => readings.splice(chance.below(readings.length), 1)[0];
      const end = (reading: Reading | undefined, result: Partial<typeof model>) => {
        if (!reading || reading !== awaited) return;
        Object.assign(model, { initialized: true, ...result });
        awaited = undefined;
      };

      return {
        steps: {
          "Ada signs in": () => change("ada"),
          "Ben signs in": () => change("ben"),
          "sign out": () => change(),
          "settings come": () => {
            const reading = takeReading();
            const appVersion = String((lastVersion += 1));
            reading?.answer(appVersion);
            end(reading, { appVersion });
          },
          "settings fail": () => {
            const reading = takeReading();
            reading?.fail();
            end(reading, { hasNotice: true });
          },
          "the program tells something": async () => {
            await booted;
            await main.tell("lifecycle:error", "A file is damaged.");
            model.hasNotice = true;
          },
          "the notice is read": () => {
            store.notices.clearNotice();
            model.hasNotice = false;
          },
        },
        compare: async () => {
          await settled();
          const { identity, initialized, settings, notice } = store.getSnapshot();
          expect({
            uid: identity.user?.uid,
            initialized,
            appVersion: settings.appVersion,
            hasNotice: notice !== null,
          }).toEqual(model);
        },
        end: store.destroy,
      };
    },
  }));
