import { join } from "node:path";
import { ZundraSubscriptionInference } from "../../main/workbench/subscription/inference/subscription-inference.ts";
import { bridgeProgram } from "../../main/workbench/tools/bridge-program.ts";
import { connectedSubscription } from "../doubles/google-subscription.ts";

const model = "gemini-4-hydrogen";
const look = {
  type: "function",
  name: "look",
  description: "Looks.",
  parameters: { type: "object" },
};
const owner = join("cloud-local-runtime", "a".repeat(64), "b".repeat(64));

/** Bound to a turn, on a connected account. `steps` asks as an agent does. */
export async function openInference(scripts: object[]) {
  const { root, double, ...surroundings } = await connectedSubscription();
  double.set({ scripts: scripts as never });
  const inference = new ZundraSubscriptionInference({
    ...surroundings,
    root: join(root, owner),
    bridge: bridgeProgram(),
  });
  const { signal } = new AbortController();
  inference.bind({ uid: "ana", chatId: "chat", turnId: "turn", model, effort: "low", signal });
  const send = (request: object, signal?: AbortSignal) =>
    inference.fetch("https://models.example/v1beta/interactions", {
      method: "POST",
      body: JSON.stringify({ model, tools: [look], ...request }),
      ...(signal && { signal }),
    });
  const steps = async (request: object) =>
    ((await (await send(request)).json()) as { steps: Record<string, unknown>[] }).steps;
  return { inference, send, steps, root, double };
}
