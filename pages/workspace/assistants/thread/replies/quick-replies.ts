import { hasCjkIdeographs } from "../../../kit/menus/menu-items.ts";

const english = ["Yes, go ahead", "Let me adjust", "Hold off"] as const;
const chinese = ["好的，继续", "先微调一下", "先不用了"] as const;

/** An answer that is longer asks for more than a word. */
const longestAnswer = 900;

const chineseProposal =
  /发送|发出|发给|确认|批准|安排|创建|修改|继续|执行|开始|可以吗|需要我|要我|是否|行吗/;
const englishProposal =
  /\b(?:send|confirm|approve|schedule|create|proceed|should i|would you like me to|want me to|go ahead)\b/i;

/** What can be said with one press to an answer that ends by asking whether to do something. */
export function assistantQuickReplies(answer: string): readonly string[] {
  const text = answer.trim();
  const line = text.slice(text.lastIndexOf("\n") + 1).trim();
  if (text.length > longestAnswer || !/[?？]$/.test(line)) return [];
  if (chineseProposal.test(line)) return chinese;
  if (!englishProposal.test(line)) return [];
  return hasCjkIdeographs(line) ? chinese : english;
}
