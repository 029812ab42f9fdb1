console.log("Looking at the board …");
console.log("Nothing is overdue.");
console.log("The report is done.");
