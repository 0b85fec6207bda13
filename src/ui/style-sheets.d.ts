// Lets tests import a style sheet, which adds it to the page.
declare module '*.css';
