/*
 * Runs each message through `playAdvice` twice: online on a live channel, then offline, where the
 * answer comes before any word is looked at. Rows that fit several patterns pin their order, since
 * the first match wins.
 */
import { expect, test } from "vitest";
import { playAdvice } from "./advice";

// "injoignable (il refuse la connexion)" must stop at "unreached" before "refus" makes it
// "denied". "Code 1503" has no word boundary before 503, so it falls through to the live default.
test.each([
  ["Flux indisponible : trop de connexions simultanées chez le fournisseur", /autre appareil/],
  ["Flux indisponible : serveur injoignable (il refuse la connexion)", /plus tard/],
  ["Flux indisponible – nouvelle tentative automatique…", /ne répond pas : la lecture reprendra seule/],
  [
    "Flux indisponible : accès refusé (identifiants, abonnement expiré ou trop de connexions simultanées)",
    /refuse l'accès/,
  ],
  ["HTTP 403", /refuse l'accès/],
  ["Contenu introuvable", /actualisez la source/],
  ["HTTP 503", /ne répond pas/],
  ["Code 1503", /Souvent passager/],
  ["Flux indisponible : format non pris en charge", /un autre lecteur/],
])("%s", (message, advice) => {
  expect(playAdvice(message, { live: true })).toMatch(advice);
  expect(playAdvice(message, { online: false })).toMatch(/^Internet est coupé/);
});
