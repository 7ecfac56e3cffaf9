interface KeyNames {
  control: string;
  shift: string;
}

/** What stands on the keyboards of a language, where that isn't "Ctrl" and "Shift". */
const ownNames: Readonly<Record<string, Partial<KeyNames>>> = {
  da: { shift: "Skift" },
  de: { control: "Strg", shift: "Umschalt" },
  es: { shift: "Mayús" },
  fi: { shift: "Vaihto" },
  fr: { shift: "Maj" },
  it: { shift: "Maiusc" },
  nb: { shift: "Skift" },
  sv: { shift: "Skift" },
};

export const keyNames = (language: string): KeyNames => ({
  control: "Ctrl",
  shift: "Shift",
  ...ownNames[language],
});
