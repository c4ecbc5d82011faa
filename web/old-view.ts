/* Only web views too old for modules run this, and they know little else: the page says what to do. */
document.getElementById("boot")!.className = "old";
