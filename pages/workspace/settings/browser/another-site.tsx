import { useTranslation } from "../../store/language.tsx";
import { Disclosure } from "./disclosure.tsx";
import { SiteForm } from "./site-form.tsx";

/** Opens any site. `openSite` gives false when the text is no address. */
export function AnotherSite({ openSite }: { openSite: (text: string) => boolean }) {
  const { t } = useTranslation();
  return (
    <Disclosure title={t("browser.anotherSite")}>
      <SiteForm
        label={t("browser.siteAddress")}
        placeholder="https://"
        button={t("browser.openSite")}
        onSubmit={openSite}
      />
    </Disclosure>
  );
}
