import { useState } from "react";
import { SelectButton } from "../../kit/select-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { GitHubRepository } from "../../store/projects/cloud-projects.ts";

interface RepositoryFieldProps {
  repositories: readonly GitHubRepository[];
  onChange: (url: string) => void;
}

/** Chooses one of the user's repositories. */
export function RepositoryField({ repositories, onChange }: RepositoryFieldProps) {
  const { t } = useTranslation();
  const [chosen, setChosen] = useState(repositories[0]?.url);
  return (
    <SelectButton
      className="select-field"
      label={t("shell.gitRepository")}
      value={chosen}
      options={repositories.map(({ url, name, private: isPrivate }) => ({
        value: url,
        label: name,
        icon: "github",
        badge: isPrivate ? t("shell.privateRepository") : undefined,
      }))}
      onChange={(url) => {
        setChosen(url);
        onChange(url);
      }}
    />
  );
}
