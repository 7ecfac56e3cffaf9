import { schemaOptions } from "@zundra/protocol/questions";
import { useId } from "react";
import { firstText, toolDisplayName } from "../../facts/tools/tool-call.ts";
import { fieldReading } from "../../kit/reading/reading-script.ts";
import { ReadingText } from "../../kit/reading/reading-text.tsx";
import { SelectButton } from "../../kit/select-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { parseOptionLabel } from "../activity/questions/option-label.ts";
import { OptionRow } from "./option-row.tsx";

type Fields = Record<string, unknown>;

export interface ElicitationFieldProps {
  name: string;
  schema: Fields;
  required: boolean;
  value: unknown;
  disabled: boolean;
  onChange: (value: unknown) => void;
}

/** So many choices are shown side by side; more open in a menu. */
const mostRadios = 5;

/** One field of a form that a connected service wants filled in. */
export function ElicitationField(props: ElicitationFieldProps) {
  const { name, schema, required, value, onChange } = props;
  const labelId = useId();
  const fieldId = useId();
  const hintId = useId();
  const title = firstText([schema.title]) || toolDisplayName(name);
  const hint = firstText([schema.description]);
  if (schema.type === "boolean") {
    return (
      <OptionRow
        type="checkbox"
        name={name}
        title={title}
        description={hint}
        checked={value === true}
        onChange={() => onChange(value !== true)}
      />
    );
  }
  const choices = schemaOptions(schema) ?? [];
  const label = (
    <>
      <ReadingText text={title} dir="auto" />
      {required && <span aria-hidden="true"> *</span>}
    </>
  );
  return (
    <div className="request-field">
      {choices.length > 0 ? (
        <>
          <span id={labelId} className="request-field-label">
            {label}
          </span>
          <Choices {...props} title={title} labelId={labelId} choices={choices} />
        </>
      ) : (
        <>
          <label htmlFor={fieldId} className="request-field-label">
            {label}
          </label>
          <TextInput {...props} id={fieldId} hintId={hint ? hintId : undefined} />
        </>
      )}
      {hint && <ReadingText as="small" id={hintId} text={hint} dir="auto" />}
    </div>
  );
}

interface ChoicesProps extends ElicitationFieldProps {
  title: string;
  labelId: string;
  choices: readonly { value: unknown; label: string }[];
}

function Choices({ name, schema, value, disabled, onChange, ...props }: ChoicesProps) {
  const { title, labelId, choices } = props;
  const { t } = useTranslation();
  const isList = schema.type === "array";
  const chosen: unknown[] = Array.isArray(value) ? value : [];
  if (!isList && choices.length > mostRadios) {
    const index = choices.findIndex((choice) => choice.value === value);
    return (
      <SelectButton
        className="select-field"
        label={title}
        placeholder={t("request.choose")}
        value={index < 0 ? undefined : String(index)}
        disabled={disabled}
        options={choices.map(({ label }, place) => {
          const option = parseOptionLabel(label);
          return {
            value: String(place),
            label: option.title,
            description: option.description,
            badge: option.recommended ? t("request.recommended") : undefined,
          };
        })}
        onChange={(place) => onChange(choices[Number(place)]?.value)}
      />
    );
  }
  const toggle = (picked: unknown) =>
    chosen.includes(picked) ? chosen.filter((other) => other !== picked) : [...chosen, picked];
  return (
    <div
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- its name stands before it
      role={isList ? "group" : "radiogroup"}
      aria-labelledby={labelId}
    >
      {choices.map((choice) => (
        <OptionRow
          key={choice.label}
          type={isList ? "checkbox" : "radio"}
          name={name}
          {...parseOptionLabel(choice.label)}
          checked={isList ? chosen.includes(choice.value) : choice.value === value}
          onChange={() => onChange(isList ? toggle(choice.value) : choice.value)}
        />
      ))}
    </div>
  );
}

const inputTypes = new Map<unknown, string>([
  ["email", "email"],
  ["uri", "url"],
  ["date", "date"],
  ["date-time", "datetime-local"],
]);

const numberOf = (value: unknown) => (typeof value === "number" ? value : undefined);

function TextInput({
  id,
  hintId,
  schema,
  required,
  value,
  onChange,
}: ElicitationFieldProps & { id: string; hintId: string | undefined }) {
  const isNumber = schema.type === "number" || schema.type === "integer";
  const text = typeof value === "string" || typeof value === "number" ? String(value) : "";
  const type = isNumber ? "number" : (inputTypes.get(schema.format) ?? "text");
  return (
    <input
      id={id}
      className="input"
      type={type}
      aria-describedby={hintId}
      value={text}
      required={required}
      onChange={(event) => onChange(event.target.value)}
      {...(isNumber
        ? {
            step: schema.type === "integer" ? 1 : "any",
            min: numberOf(schema.minimum),
            max: numberOf(schema.maximum),
          }
        : { minLength: numberOf(schema.minLength), maxLength: numberOf(schema.maxLength) })}
      {...(type === "text" && fieldReading(text))}
    />
  );
}
