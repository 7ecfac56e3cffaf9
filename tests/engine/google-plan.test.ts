import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { engineWorkbench } from "../engine-workbench.ts";

const version = "1.5.9";

test("the user's AI plan pays for a chat and for questions beside it, until it is disconnected", async () => {
  const bench = await engineWorkbench({ hasGoogleAccount: true }, { version });
  const { workbench, engine, googleAccount, gemini, root } = bench;
  engine.set({
    scripts: [
      { prompt: "Where do foxes live?", steps: [{ text: "In dens." }] },
      { prompt: "Side question:", steps: [{ text: "Five." }] },
      { prompt: "Take your time", steps: [{ pauseMs: 60_000, text: "Done." }] },
    ],
  });
  const accountId = googleAccount.identity();
  const chat = bench.chat();
  const turn = await bench.take(chat.id, "Where do foxes live?");
  expect(turn).toMatchObject({
    status: "completed",
    billingSource: "google-subscription",
    runtimeSessionKey: `zundra-acp-google-${accountId}`,
  });
  const answer = await workbench.sideQuestions.sideQuestion(chat.id, "How many cubs?");
  expect(answer).toMatchObject({ text: "Five.", billingSource: "google-subscription" });

  // A thread has its title from its first question.
  const history = [{ role: "user", text: "How many cubs?" }];
  const later = await workbench.sideQuestions.sideQuestion(chat.id, "How old?", { history });
  expect([typeof answer.title, typeof later.title]).toEqual(["string", "undefined"]);

  const slow = bench.take(chat.id, "Take your time");
  const request = workbench.subscription?.client
    .create({ model: "auto", input: "Take your time" }, undefined)
    .catch((error: Error) => error.name);
  const starts = engine.record("start").length;
  await vi.waitFor(() => expect(engine.record("start").length).toBeGreaterThan(starts), 20_000);
  googleAccount.pauseAdmission();
  await workbench.ending.stopSubscription();
  await googleAccount.disconnect();
  expect(await request).toBe("AbortError");
  expect(await slow).toMatchObject({ status: "interrupted" });
  expect(existsSync(join(root, "google-account-sessions.json"))).toBe(false);

  // From now on the key pays.
  expect(gemini.contentRequests()).toEqual([]);
  gemini.script("And now?", [{ text: "Still in dens." }]);
  expect(await bench.take(bench.chat().id, "And now?")).toMatchObject({
    status: "completed",
    billingSource: "google-api",
  });
  expect(engine.faults()).toEqual([]);
});

test("the plan pays on while nobody can look at the account; when Google refuses it the key does, and the chat says so", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const bench = await engineWorkbench({ hasGoogleAccount: true }, { version });
  const chat = bench.chat();
  const payer = async () => {
    vi.setSystemTime(Date.now() + 56 * 60_000);
    return (await bench.take(chat.id, "Hello")).billingSource;
  };
  bench.engine.strike({ name: "dies", at: "initialize" });
  expect(await payer()).toBe("google-subscription");
  bench.engine.strike({ name: "signedOut" });
  expect(await payer()).toBe("google-api");
  const message = expect.stringContaining("Google AI isn’t connected") as string;
  expect(bench.events).toContainEqual({ type: "runtime-session-transition", message });
  expect(await payer()).toBe("google-subscription");
});
