import { useCallback, useState } from "react";
import { Theme, useTheme } from "../../../web/stores/themeState";
import { AppToastContainer } from "../../../web/ui/AppToastContainer";
import { DialogManager } from "../../../web/ui/DialogManager";
import { LogoSignature } from "../../../web/ui/LogoSignature";
import { Toggle } from "../../../web/ui/Toggle";
import { ButtonSpecimens } from "./ButtonSpecimens";
import { CarouselSpecimen } from "./CarouselSpecimen";
import { ChoiceSpecimens } from "./ChoiceSpecimens";
import { DataSpecimens } from "./DataSpecimens";
import { FieldSpecimens } from "./FieldSpecimens";
import { NoticeSpecimens } from "./NoticeSpecimens";
import { OverlaySpecimens } from "./OverlaySpecimens";
import { PlayerSpecimens } from "./PlayerSpecimens";
import { RowSpecimens } from "./RowSpecimens";
import { SliderSpecimens } from "./SliderSpecimens";

/** Every control with its states; the line in the header says what the last one reported. */
export function KitPage() {
  const [reports, setReports] = useState<string[]>([]);
  const report = useCallback((text: string) => setReports((earlier) => [...earlier, text]), []);
  const { theme, setTheme } = useTheme();
  return (
    <>
      <main className="mx-auto max-w-[1440px] p-8">
        <header className="mb-6 flex items-center gap-6">
          <LogoSignature className="w-40" />
          <h1 className="text-h3">Component kit</h1>
          <output className="text-body-sm text-ink-muted" data-testid="report" data-count={reports.length}>
            {reports.at(-1) ?? "nothing yet"}
          </output>
          <Toggle
            className="ml-auto"
            label="Dark"
            checked={theme === Theme.DARK}
            onChange={(dark) => setTheme(dark ? Theme.DARK : Theme.LIGHT)}
          />
        </header>
        <div className="grid gap-6 lg:grid-cols-3">
          <ButtonSpecimens report={report} />
          <RowSpecimens report={report} />
          <FieldSpecimens report={report} />
          <ChoiceSpecimens report={report} />
          <SliderSpecimens report={report} />
          <OverlaySpecimens report={report} />
          <NoticeSpecimens report={report} />
          <DataSpecimens />
          <PlayerSpecimens report={report} />
          <CarouselSpecimen />
        </div>
      </main>
      <DialogManager />
      <AppToastContainer />
    </>
  );
}
