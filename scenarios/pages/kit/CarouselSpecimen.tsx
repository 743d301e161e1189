import {
  Carousel,
  CarouselContent,
  CarouselItem,
  CarouselNext,
  CarouselPrevious,
} from "../../../web/ui/Carousel";
import { Specimen } from "./Specimen";

export function CarouselSpecimen() {
  return (
    <Specimen title="Carousel">
      <Carousel label="Shots">
        <CarouselPrevious />
        <CarouselContent>
          {["Dunes", "Lake", "Street", "Harbour"].map((name) => (
            <CarouselItem key={name}>
              <div className="grid h-20 w-36 place-items-center rounded-md bg-control">{name}</div>
            </CarouselItem>
          ))}
        </CarouselContent>
        <CarouselNext />
      </Carousel>
    </Specimen>
  );
}
