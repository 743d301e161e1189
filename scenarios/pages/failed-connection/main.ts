import { mixpanelService } from "../../../web/analytics/service";
import { type PublishOptions, publishPicture } from "./publishPicture";

declare global {
  interface Window {
    publishPicture(options: PublishOptions): Promise<void>;
  }
}

window.publishPicture = publishPicture;
void mixpanelService.init("scenario");
