import { isGenericQuestionMessage } from "@zundra/protocol/questions";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import { isRecord } from "@zundra/protocol/values";
import { firstText, toolDisplayName } from "../../facts/tools/tool-call.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { inWrittenOrder } from "../../kit/reading/written-order.ts";
import { useTranslation } from "../../store/language.tsx";
import { useUnsent } from "../../store/use-unsent.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { isSecretKey } from "./approval/argument-rows.ts";
import { ElicitationField } from "./elicitation-field.tsx";
import { buildRequestAnswer } from "./request-answers.ts";
import { RequestTray } from "./request-tray.tsx";
import { useRequestAnswer } from "./use-request-answer.ts";

type Fields = Record<string, unknown>;

interface FormCardProps {
  request: PendingRequest;
}

/** What a connected service needs to know from the user, as a form or on its own website. */
export function FormCard({ request }: FormCardProps) {
  return request.params.mode === "url" ? (
    <WebsiteCard request={request} />
  ) : (
    <Form request={request} />
  );
}

function useHeading({ params }: PendingRequest): { title: string; message: string } {
  const { t } = useTranslation();
  const server = firstText([params.serverName]);
  const message = firstText([params.message]);
  return {
    title: server ? toolDisplayName(server) : t("request.inputTitleFallback"),
    message: isGenericQuestionMessage(message) ? "" : message,
  };
}

function WebsiteCard({ request }: FormCardProps) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { title, message } = useHeading(request);
  const { isBusy, error, accept, decline, run } = useRequestAnswer(request);
  const url = firstText([request.params.url]);
  const openExternal = store.api?.app?.openExternal;
  return (
    <RequestTray
      title={title}
      reason={message || t("request.urlBody")}
      error={error}
      note={message && t("request.urlBody")}
      onSubmit={() => accept(() => ({ decision: "accept" }))}
      buttons={
        <>
          <button type="button" className="button" disabled={isBusy} onClick={decline}>
            {t("request.decline")}
          </button>
          <button
            type="button"
            className="button"
            disabled={isBusy || !openExternal}
            onClick={() => run(async () => openExternal?.(url))}
          >
            {t("request.openSite")}
            <Icon name="external" />
          </button>
          <button type="submit" className="button primary" disabled={isBusy}>
            {t("request.submit")}
          </button>
        </>
      }
    >
      <div className="request-summary">
        <div className="request-row is-wide">
          <Icon name="globe" />
          <div dir="ltr">{inWrittenOrder(url)}</div>
        </div>
      </div>
    </RequestTray>
  );
}

/** What stands in the fields at the beginning. */
const firstValues = (properties: Fields): Fields =>
  Object.fromEntries(
    Object.entries(properties).map(([name, schema]) => {
      const { type, default: given } = isRecord(schema) ? schema : {};
      const empty = type === "boolean" ? false : type === "array" ? [] : "";
      return [name, given ?? empty];
    }),
  );

function Form({ request }: FormCardProps) {
  const { t } = useTranslation();
  const { title, message } = useHeading(request);
  const { isBusy, error, setError, accept, decline } = useRequestAnswer(request);
  const schema = isRecord(request.params.requestedSchema) ? request.params.requestedSchema : {};
  const properties = isRecord(schema.properties) ? schema.properties : {};
  const required = Array.isArray(schema.required) ? schema.required : [];
  const [values, setValues, forget] = useUnsent(
    `form ${request.id}`,
    () => firstValues(properties),
    { isSecret: Object.keys(properties).some(isSecretKey) },
  );
  const change = (name: string, value: unknown) => {
    setError("");
    setValues({ ...values, [name]: value });
  };
  return (
    <RequestTray
      title={title}
      reason={message || t("request.inputBody")}
      error={error}
      onSubmit={() => {
        // There may be secrets in it.
        forget();
        accept(() => buildRequestAnswer(request, {}, {}, values));
      }}
      buttons={
        <>
          <button type="button" className="button" disabled={isBusy} onClick={decline}>
            {t("request.decline")}
          </button>
          <button type="submit" className="button primary" disabled={isBusy}>
            {t("request.submit")}
          </button>
        </>
      }
    >
      <fieldset className="request-summary request-fields" disabled={isBusy}>
        {Object.entries(properties).map(([name, property]) => (
          <ElicitationField
            key={name}
            name={name}
            schema={isRecord(property) ? property : {}}
            required={required.includes(name)}
            value={values[name]}
            disabled={isBusy}
            onChange={(value) => change(name, value)}
          />
        ))}
      </fieldset>
    </RequestTray>
  );
}
