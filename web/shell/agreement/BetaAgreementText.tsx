import type { ReactNode } from "react";
import { settings } from "../../platform/settings";

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <li className="mt-5 [&::marker]:text-body-md [&::marker]:font-semibold">
      <h2 className="mb-1.5 inline text-body-md font-semibold">{title}</h2>
      <div className="mt-1.5 flex flex-col gap-2">{children}</div>
    </li>
  );
}

function PrivacyPolicy() {
  const address = settings.privacyPolicyUrl;
  if (!address) return "Tessavon's privacy policy";
  return (
    <>
      Tessavon's privacy policy at{" "}
      <a href={address} target="_blank" rel="noreferrer" className="text-accent underline underline-offset-2">
        {address}
      </a>
    </>
  );
}

export function BetaAgreementText() {
  return (
    <div className="text-justify text-body-sm hyphens-auto">
      <p>
        This is the Tessavon Beta Test Agreement (the "Agreement") between Tessavon and you, the person who
        installs or uses a test version of Tessavon Quorvane (the "Software").
      </p>
      <p className="mt-3 font-semibold">
        PLEASE SCROLL DOWN AND READ THE WHOLE AGREEMENT. CHOOSE "ACCEPT" IF YOU AGREE TO ALL OF ITS TERMS. IF
        YOU DO NOT AGREE, CHOOSE "EXIT" AND DO NOT USE THE SOFTWARE.
      </p>
      <ol className="list-inside list-decimal">
        <Section title="Purpose">
          <p>
            Tessavon gives you the Software before its general release so that you can try it and tell
            Tessavon how it works for you. The Software is unfinished. It may contain errors, may change at
            any time, and may never be released in the form in which you receive it.
          </p>
        </Section>
        <Section title="Non-disclosure">
          <ol className="flex list-[upper-alpha] flex-col gap-2 pl-5">
            <li>
              You will keep confidential everything that Tessavon tells or shows you about the Software and
              that is not public, and use it only for the purpose of this Agreement. This does not apply to
              information that:
              <ol className="mt-1.5 list-[lower-roman] pl-5">
                <li>is or becomes public without a breach of this Agreement;</li>
                <li>you knew already when Tessavon disclosed it;</li>
                <li>you received from somebody who was free to disclose it;</li>
                <li>you developed yourself without the help of what Tessavon disclosed.</li>
              </ol>
            </li>
            <li>
              You may disclose confidential information where a law or a court requires it. Tell Tessavon
              beforehand, if you are allowed to, so that Tessavon can object.
            </li>
            <li>
              What you present with the Software remains yours. Tessavon claims no right in your pictures,
              recordings and files.
            </li>
          </ol>
        </Section>
        <Section title="License">
          <p>
            Tessavon grants you a personal, free, non-exclusive license to use the Software during the test.
            You may not sell, rent, copy or pass on the Software, nor take it apart, except where the law
            allows this in spite of a contract.
          </p>
        </Section>
        <Section title="Reporting">
          <p>
            You will tell Tessavon about errors that you find and answer reasonable questions about your use.
            Tessavon may use your reports and suggestions freely and without payment.
          </p>
          <p>
            The Software reports errors and how it is used. How Tessavon handles these data is set out in{" "}
            <PrivacyPolicy />.
          </p>
        </Section>
        <Section title="Termination">
          <p>
            Either side may end this Agreement at any time. It also ends when the Software is released. You
            will then stop using the test version and delete it. The section on non-disclosure continues to
            apply.
          </p>
        </Section>
        <Section title="Tessavon's warranties">
          <p>
            Tessavon provides the Software "as is" and gives no warranty of any kind, neither express nor
            implied, in particular none that the Software is free of errors, fit for a purpose, or always
            available.
          </p>
        </Section>
        <Section title="Governing law">
          <p>
            This Agreement is governed by the law of the place where Tessavon has its registered office, and
            the courts there decide disputes about it.
          </p>
        </Section>
        <Section title="No waiver or assignment">
          <p>
            A right under this Agreement is not lost because Tessavon does not use it at once. You may not
            transfer your rights and duties without Tessavon's written consent.
          </p>
        </Section>
        <Section title="Headings">
          <p>The headings serve only for orientation and do not change what the sections mean.</p>
        </Section>
        <Section title="Final agreement">
          <p>
            This Agreement replaces everything that you and Tessavon agreed on earlier about the test of the
            Software. Changes must be in writing.
          </p>
        </Section>
        <Section title="Indemnification">
          <p>
            You will hold Tessavon harmless from claims of others that arise because you use the Software
            against this Agreement or against the law, or present material that you have no right to present.
          </p>
        </Section>
        <Section title="Disclaimer of liability">
          <p>
            As far as the law allows, Tessavon is not liable for damage that arises from the use of the
            Software, such as lost data, interrupted work or lost profit. Keep copies of everything that
            matters to you.
          </p>
        </Section>
      </ol>
      <p className="mt-5">
        <span className="font-semibold">By choosing "Accept"</span> you confirm that you have read this
        Agreement, that you understand it, and that you agree to be bound by it toward Tessavon.
      </p>
    </div>
  );
}
