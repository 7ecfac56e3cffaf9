import { settings } from "@zundra/protocol/settings";
import { UserError } from "@zundra/protocol/user-error";

/**
 * The address as the system's programs may get it: web pages, the account's calendar feed, and mail to
 * an assistant. Everything else could start any program with any text.
 */
export function checkedExternalAddress(text: string, web = settings.web): string {
  const address = new URL(text);
  const hasLogin = address.username !== "" || address.password !== "";
  const isWeb = address.protocol === "https:" || address.protocol === "http:";
  if (hasLogin || !(isWeb || isCalendar(text, web) || isAssistantMail(text, web))) {
    throw new UserError("error.linkBlocked");
  }
  return address.href;
}

type Web = Pick<typeof settings.web, "calendarHost" | "inboxMailDomain">;

function isCalendar(text: string, { calendarHost }: Web): boolean {
  const [start, end] = [`webcal://${calendarHost}/v1/cal/`, ".ics"];
  const token = text.slice(start.length, -end.length);
  return calendarHost !== "" && text === start + token + end && /^[\w-]{43}$/.test(token);
}

function isAssistantMail(text: string, { inboxMailDomain }: Web): boolean {
  const end = `@${inboxMailDomain}`;
  const mail = text.toLowerCase();
  if (inboxMailDomain === "" || !mail.endsWith(end)) return false;
  return /^mailto:[a-z\d][\w.+-]*$/.test(mail.slice(0, -end.length));
}
