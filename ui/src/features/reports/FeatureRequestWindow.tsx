import './reports.css';
import { useState } from 'react';
import { request } from '../../backend/backend';
import { Field, LongText } from '../../components/Fields';
import { FormWindow } from '../../components/FormWindow';
import { t } from '../../texts';
import { expectSent, NoService, useService } from './sending';

export default function FeatureRequestWindow() {
  const [wish, setWish] = useState({ title: '', description: '', name: '', email: '' });
  const hasService = useService();
  const field = (name: keyof typeof wish) => ({
    value: wish[name],
    onChange: ({ target }: { target: { value: string } }) => setWish({ ...wish, [name]: target.value }),
  });
  return (
    <FormWindow
      title={t('window.featureRequest')}
      action={t('report.send')}
      busyAction={t('report.sending')}
      thanks={t('report.thanks')}
      isReady={hasService}
      submit={async () => {
        if (!wish.title.trim() || !wish.description.trim()) throw new Error(t('report.descriptionRequired'));
        await expectSent(request('app:send-feature-request', wish));
      }}
    >
      {!hasService && <NoService />}
      <Field label={t('report.title')}>
        <input type="text" autoFocus maxLength={160} {...field('title')} />
      </Field>
      <Field label={t('report.wish')}>
        <LongText rows={8} longest={7800} {...field('description')} />
      </Field>
      <Field label={t('report.name')}>
        <input type="text" maxLength={80} {...field('name')} />
      </Field>
      <Field label={t('report.emailOptional')}>
        <input type="text" inputMode="email" {...field('email')} />
      </Field>
    </FormWindow>
  );
}
